import { expect, test } from "vitest";
import { isPrivateAddress } from "./privateAddress.ts";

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
  "::1:0:0:1",
  "localhost",
  "10.0.0",
  "",
  undefined,
])("%s is not", (address) => expect(isPrivateAddress(address)).toBe(false));
