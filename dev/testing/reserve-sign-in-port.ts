/**
 * Reserves the fixed port of BigQuery's sign-in. Otherwise the system could give it to any server
 * of a test.
 */
import { reservePort } from "../../src/base/testing/reserve-port.ts";

export default async function reserveSignInPort(): Promise<void> {
  // If this fails, another test run is using the port and has reserved it.
  await reservePort(39271).catch(() => {});
}
