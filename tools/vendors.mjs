/** `npm run vendors`: asks the real vendors whose keys are in the environment. `tests/vendors/askVendors.ts` names them. */
import { loadModule } from "./loadModule.mjs";

const { askVendors } = await loadModule("/tests/vendors/askVendors.ts");
const failures = await askVendors(process.env, console.log);
process.exit(failures === 0 ? 0 : 1);
