import { existsSync } from "node:fs";
import { expect, it, vi } from "vitest";
import {
  captureLog,
  setUpTestAgentApplication,
  writeFiles,
} from "../runtimes/testing/test-agent-application.ts";
import {
  getLocalAgentProviderModeState,
  resolveProviderMode,
  setLocalAgentProviderMode,
} from "./provider-mode.ts";

const BYOK = '{"version":1,"providerMode":"byok"}';
const ACCOUNT = '{"anthropic":{"key":"sk-secret"}}';

it.each([
  { override: "true", stored: BYOK, gives: "gateway env-override" },
  { override: "false", gives: "byok env-override" },
  { override: "TRUE", stored: BYOK, gives: "byok stored" },
  {
    stored: '{"version":1,"providerMode":"BYOK","hasResolvedFirstRun":true}',
    accounts: ACCOUNT,
    gives: "gateway first-run-resolved",
  },
  { stored: '{"version":2,"providerMode":"byok"}', gives: "gateway first-run-resolved" },
  { stored: "{broken", accounts: ACCOUNT, gives: "byok first-run-resolved" },
  { accounts: '{"openai":null,"other":{}}', gives: "gateway first-run-resolved" },
  { accounts: '{"key":sk-secret}', gives: "gateway first-run-resolved" },
])(
  "the variable $override, the file $stored and the accounts $accounts give the mode $gives",
  ({ override, stored, accounts, gives }) => {
    const { userData } = setUpTestAgentApplication();
    const log = captureLog();
    vi.stubEnv("HALVEX_DESKTOP_USE_GATEWAY", override);
    if (stored) writeFiles(userData, { "halvex-desktop/provider-mode.json": stored });
    if (accounts) writeFiles(userData, { "opencode-local/.xdg-data/opencode/auth.json": accounts });
    const { mode, source } = resolveProviderMode();
    expect(`${mode} ${source}`).toBe(gives);
    expect(log()).not.toContain("sk-secret");
  },
);

it("the mode is stored by the first runtime and by the user's choice, but not when it is read", () => {
  const { userData } = setUpTestAgentApplication();
  expect(getLocalAgentProviderModeState()).toEqual({
    mode: "gateway",
    source: "first-run-resolved",
    storedMode: null,
  });
  expect(existsSync(userData)).toBe(false);
  resolveProviderMode();
  expect(getLocalAgentProviderModeState().storedMode).toBe("gateway");
  expect(setLocalAgentProviderMode({ mode: "byok" })).toEqual({
    mode: "byok",
    source: "stored",
    storedMode: "byok",
  });
});
