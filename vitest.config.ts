import { defineConfig } from "vitest/config";

const CLOCKS = [
  "setTimeout",
  "clearTimeout",
  "setInterval",
  "clearInterval",
  "requestAnimationFrame",
  "cancelAnimationFrame",
  "performance",
  "Date",
] as const;

// isolate: false makes the test files of one worker share its modules: six times faster here.
export default defineConfig({
  test: {
    isolate: false,
    // One less by default, which leaves a processor idle.
    maxWorkers: "100%",
    // A busy machine makes a test slow, not wrong; a limit only ends what would never end.
    testTimeout: 300_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 120_000 } },
    setupFiles: ["tests/patience.ts"],
    projects: [
      {
        extends: true,
        test: {
          name: "node",
          include: ["{common,node,desktop,daemon,cli,service,core,tests}/**/*.test.ts"],
          environment: "node",
        },
      },
      {
        extends: true,
        test: {
          name: "web",
          include: ["{renderer,src,ui}/**/*.test.{ts,tsx}", "tests/**/*.test.tsx"],
          environment: "jsdom",
          setupFiles: ["tests/setupWeb.ts"],
          // All but `setImmediate`, by which the browser's database answers: a write that began under a stopped clock would
          // never end, and the next file's tests would wait for it.
          fakeTimers: { toFake: [...CLOCKS] },
        },
      },
    ],
  },
});
