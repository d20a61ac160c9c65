import { Either } from "effect";
import { expect, it } from "vitest";
import { parsePodEnvironment } from "./pod-environment.ts";

const REQUIRED = [
  "ORGANIZATION_ID",
  "ORGANIZATION_SLUG",
  "AGENT_JWT_TOKEN",
  "AGENT_JWT_PUBLIC_KEY",
  "SERVER_URL",
  "USER_ID",
  "POD_NAME",
  "AGENT_ID",
];
const STANDBY = {
  AGENT_MODE: "ai",
  CHAT_STANDBY_POD_MODE: "true",
  AGENT_REQUIRE_CONFIGURE: "true",
};

it.each([
  {
    env: { AGENT_MODE: "server" },
    gives: { PORT: "3001", BRAINTRUST_PROJECT_NAME: "halvex-agent" },
  },
  { env: STANDBY, gives: { AGENT_MODE: "ai" } },
  {
    env: { ...STANDBY, WARM_POOL_MODE: "true" },
    gives: [{ message: "Chat standby requires one-way configure, never viewer mode" }],
  },
  {
    env: { AGENT_MODE: "ai", ANALYTICAL_DATABASE_ID: crypto.randomUUID() },
    gives: [{ path: ["ANALYTICAL_DATABASE_TYPE"] }, { message: "FLOW_ID is required for AI mode" }],
  },
  {
    env: { ...STANDBY, AGENT_POD_LAUNCH_REQUESTED_AT_MS: "12a" },
    gives: expect.arrayContaining([
      expect.objectContaining({ path: ["AGENT_POD_LAUNCH_REQUESTED_AT_MS"] }),
    ]),
  },
  { env: {}, gives: [{ path: ["AGENT_MODE"] }] },
])("parses the variables $env, or lists their problems", ({ env, gives }) => {
  const common = Object.fromEntries(REQUIRED.map((name) => [name, "x"]));
  expect(Either.merge(parsePodEnvironment({ ...common, ...env }))).toMatchObject(gives);
});
