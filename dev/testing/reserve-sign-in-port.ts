/** BigQuery's sign-in listens on a fixed port among those that the system gives to any server of a test. */
import { reservePort } from "../../src/base/testing/reserve-port.ts";

export default async function reserveSignInPort(): Promise<void> {
  await reservePort(39271).catch(() => {}); // another run of the tests is signing in, and has reserved it
}
