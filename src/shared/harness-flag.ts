/**
 * Whether the window wants local agents to run on the Pi harness. The flag lasts as long as the
 * process: after a start it is off until the window reports it again.
 */
let isEnabled = false;

export function setPiHarnessEnabled(enabled: boolean): void {
  isEnabled = enabled;
}

export function isPiHarnessEnabled(): boolean {
  return isEnabled;
}
