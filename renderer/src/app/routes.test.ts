/*
 * Checks by tables of hashes which screen each one leads to, and which page of the web app a work
 * link frames.
 */
import { expect, test } from "vitest";
import { readRoute, workFrameSrc } from "./routes.ts";

/**
 * 128 characters are the most that an id may have; with 129 the link is none, and the route falls
 * back to memory.
 */
const id = (length: number) => "a".repeat(length);

// Names must match whole and in their case. An id of only "." or ".." is refused, while "..a"
// passes.
test.each([
  ["", "memory"],
  ["#/chat", "chat"],
  ["#privacy", "privacy"],
  ["#/Chat", "memory"],
  ["#/chat/", "memory"],
  ["#/toString", "memory"],
  ["#/work", "work"],
  ["#/projects/p1/work/t1/runs/r1", "work"],
  [`#/projects/${id(128)}/work`, "work"],
  [`#/projects/${id(129)}/work`, "memory"],
  ["#/projects/../work", "memory"],
  ["#/projects/p1/work/..", "memory"],
  ["#/projects/..a/work/.b", "work"],
  ["#/projects/p1/work/runs/r1", "memory"],
  ["#/projects/p1/work/t1/more", "memory"],
])("%s leads to %s", (hash, route) => {
  expect(readRoute(hash)).toBe(route);
});

test.each([
  ["#projects/p1/work/t1/runs/r1", "/app/projects/p1/work/t1"],
  ["#/projects/p1/work", "/app/projects/p1/work"],
  ["#/work", "/app/work"],
])("%s frames %s", (hash, path) => {
  // The page travels as a query value, so its slashes are encoded: /app/work becomes
  // %2Fapp%2Fwork.
  expect(workFrameSrc(hash)).toBe(`./vendor-spa/desktop.html?path=${encodeURIComponent(path)}`);
});
