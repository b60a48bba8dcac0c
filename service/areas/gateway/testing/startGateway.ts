/** A service with keys of these vendors, and one account with a key for its programs. */
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";

export async function startGateway(vendorIds: readonly string[]) {
  const vendors = await startTestVendors();
  const cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    env: Object.fromEntries(vendorIds.map((id) => [`CORVANE_VENDOR_KEY_${id.toUpperCase()}`, TEST_KEY])),
  });
  const user = await register(cloud, "ada@example.org");
  const { key } = (await user.post("/v1/api-keys")).body;
  async function stop(): Promise<void> {
    await cloud.close();
    await vendors.stop();
  }
  return { vendors, cloud, key: key as string, stop };
}
