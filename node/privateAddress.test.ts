import { expect, test } from "vitest";
import { isPrivateAddress, networkOf } from "./privateAddress.ts";

test.each([
  "0.1.2.3",
  "10.0.0.1",
  "127.255.0.1",
  "172.16.0.1",
  "172.31.255.255",
  "192.168.1.1",
  "169.254.169.254",
  "100.64.0.1",
  "100.127.255.255",
  "::",
  "::1",
  "[::1]",
  "fe80::1%eth0",
  "febf::1",
  "fd12:3456::1",
  "::ffff:127.0.0.1",
  "::ffff:a00:1",
  "::10.0.0.1",
  "64:ff9b::127.0.0.1",
  "2002:a00:1::",
])("%s is private", (address) => expect(isPrivateAddress(address)).toBe(true));

test.each([
  "9.255.255.255",
  "11.0.0.1",
  "172.15.0.1",
  "172.32.0.1",
  "192.169.0.1",
  "100.63.0.1",
  "100.128.0.1",
  "2001:db8::1",
  "fec0::1",
  "::ffff:8.8.8.8",
  "64:ff9b::8.8.8.8",
  "2002:808:808::",
  "::1:0:0:1",
  "localhost",
  "10.0.0",
  "",
  undefined,
])("%s is not", (address) => expect(isPrivateAddress(address)).toBe(false));

test("of IPv6 a whole network counts as one sender", () => {
  expect(networkOf("2001:db8::1")).toBe(networkOf("2001:0db8:0:0:ffff::9"));
  expect(networkOf("2001:db8:0:1::1")).not.toBe(networkOf("2001:db8::1"));
  expect(networkOf("::ffff:192.0.2.7")).not.toBe(networkOf("::ffff:192.0.2.8"));
  expect(networkOf("192.0.2.7")).toBe("192.0.2.7");
});
