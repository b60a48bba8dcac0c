/** The account's keys for model vendors, encrypted in the browser before they come here. */
import { Hono } from "hono";
import { cutText, isRecord, parseJson } from "../../../common/normalise.ts";
import { acceptsKey } from "../../models/call.ts";
import { isVendorId } from "../../models/vendors.ts";
import { bodyOf, type CreateFamily, refuse, type SignedIn, textIn } from "../family.ts";

const createVendorKeyRoutes: CreateFamily = ({ records, vendorOrigins }) => {
  const signedIn = new Hono<SignedIn>();

  /** The key is tried at its vendor and then forgotten. */
  signedIn.post("/v1/byok/validate", async (c) => {
    const body = await bodyOf(c);
    // The vendor is checked before the key is tried, so an unknown vendor gives `valid: false`
    // without any call going out. The request's own signal is passed on, which lets a closed page
    // cancel the trial.
    const [vendor, credential] = [textIn(body, "vendor", 64), textIn(body, "key", 4_096).trim()];
    const valid =
      isVendorId(vendor) &&
      (await acceptsKey({ vendor, credential }, { origins: vendorOrigins, signal: c.req.raw.signal }));
    return c.json({ valid });
  });

  signedIn.get("/v1/byok", (c) => c.json({ vendors: records.list(c.var.account.id, "vendor-key") }));

  // A vendor without a stored key gives an empty object, not a 404.
  signedIn.get("/v1/byok/:vendor", (c) =>
    c.json(records.find(c.var.account.id, "vendor-key", c.req.param("vendor")) ?? {}),
  );

  signedIn.post("/v1/byok/:vendor", async (c) => {
    const body = await bodyOf(c);
    const vendor = c.req.param("vendor");
    // The blob is JSON text and is stored as it came. `Object` turns a parsed null into an empty
    // object, so taking it apart does not throw and the check below refuses it.
    const key_blob = textIn(body, "key_blob", 16_384);
    // Anything else might be a key in clear.
    const { iv, ciphertext } = Object(parseJson(key_blob));
    // Both parts must be non-empty lowercase hex: "0a1f" passes, while "0A1F", "" and a number do
    // not. This tests the form only; nothing is decrypted here.
    if (![iv, ciphertext].every((part) => typeof part === "string" && /^[0-9a-f]+$/.test(part)))
      throw refuse(400, "invalid_request", "Vendor keys are only kept encrypted.");
    const label = cutText(body.label, 200);
    const record = {
      vendor,
      key_blob,
      ...(label && { label }),
      ...(isRecord(body.extras) && { extras: body.extras }),
    };
    // The vendor doubles as the record's id, which is how the routes for reading and deleting find
    // it.
    records.put(c.var.account.id, "vendor-key", record, vendor);
    return c.json({});
  });

  signedIn.delete("/v1/byok/:vendor", (c) => {
    records.remove(c.var.account.id, "vendor-key", c.req.param("vendor"));
    return c.json({});
  });

  return { signedIn };
};
export default createVendorKeyRoutes;
