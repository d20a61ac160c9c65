import { Schema } from "effect";
import { describe, expect, it } from "vitest";
import { AgentRpcGroup } from "./agent-rpc-group.ts";
import { AgentId, EpochMillis } from "./records/fields.ts";
import { problemsOf } from "./testing/problems.ts";

const ID = "6f9619ff-8b86-4d11-b42d-00c04fc964ff";

const schemaOf = (operation: string, side: "payloadSchema" | "successSchema") =>
  AgentRpcGroup.requests.get(operation)![side] as Schema.Schema.AnyNoContext;

const part = (more: object) => ({
  agentId: `a-${ID}`,
  messages: [{ id: "m", role: "assistant", parts: [more] }],
});
const review = {
  agentId: ID,
  targetMessageId: "m",
  contextLeafMessageId: "m",
  turnId: "t",
  kind: "response",
  mode: "shadow",
  verdict: "pass",
  reason: "r",
  model: "m",
  promptVersion: "1",
};
const draft = (subject: string) => ({
  agentId: ID,
  targetMessageId: "m",
  claimId: "c",
  draft: { subject, htmlBody: "b" },
});
const script = (more: object) => ({
  automationId: "a",
  source: "",
  inputSchema: {},
  outcomeSchema: {},
  provenance: { createdBy: "agent" },
  ...more,
});
const node = (more: object) => ({ type: "model", name: "n", spec: null, ...more });
const segmentation = (interval: unknown) => ({ event: "e", start: "", end: "", interval });

it.each([
  ["SaveAgentMessages", part({ type: "text", text: "", newer: true }), undefined],
  [
    "SaveAgentMessages",
    part({ type: "tool-bash", toolCallId: "c", state: "output-available" }),
    undefined,
  ],
  ["SaveAgentMessages", part({ type: "data-context", data: null }), undefined],
  ["SaveAgentMessages", part({ type: "data-context" }), "messages.0.parts.0.type"],
  ["SaveAgentMessages", part({ type: "custom", kind: "plain" }), "messages.0.parts.0.kind"],
  ["SaveAgentMessages", { agentId: `a-a-${ID}`, messages: [] }, "agentId"],
  [
    "UpdateAgentStatusAndSaveMessages",
    { ...part({ type: "step-start" }), status: "running" },
    "status",
  ],
  ["SaveAgentReview", review, undefined],
  ["SaveAgentReview", { ...review, reason: "r".repeat(1_001) }, "reason"],
  ["FinishAutomationOwnerEmailDraft", draft("Hello"), undefined],
  ["FinishAutomationOwnerEmailDraft", draft("Hello\nBcc: x"), "draft.subject"],
  ["PreviewAutomationEmail", { runAgentId: ID, draftRevision: "R1" }, "draftRevision"],
  ["AttachAutomationScript", script({ effects: { sources: ["csv@1.0+x:orders"] } }), undefined],
  ["AttachAutomationScript", script({ effects: { sources: ["csv:orders"] } }), "effects.sources.0"],
  ["CreateNodeWithVersion", node({}), undefined],
  ["CreateNodeWithVersion", node({ spec: undefined }), "spec"],
  ["CreateNodeWithVersion", node({ type: "sql" }), "type"],
  ["ListDatasetSummaries", { analyticalDatabaseConfigId: ID, cursor: "a/b" }, "cursor"],
  [
    "ResolveManagedDatasetSqlBindings",
    { runtimeCapability: "managed_sql_address_binding_v1", lookups: [], waitForFreshnessMs: 1_001 },
    "waitForFreshnessMs",
  ],
  [
    "AppendKAppElements",
    { agentId: ID, artifactId: ID, parentElementId: null, elements: [] },
    "elements",
  ],
  ["AmplitudeRunSegmentation", segmentation(30), undefined],
  ["AmplitudeRunSegmentation", segmentation("30"), "interval"],
])(
  "names the invalid field, if there is one, in payload %# of %s",
  (operation, payload, brokenField) => {
    const problem = problemsOf(schemaOf(operation, "payloadSchema"), payload)[0];
    expect(problem?.split(":")[0]).toBe(brokenField);
  },
);

const dataset = (join: object) => ({
  _tag: "Ready",
  context: { type: "trino" },
  tables: [
    {
      name: "t",
      revision: `v1:${"0a".repeat(32)}`,
      dataset: {
        id: "d",
        name: "t",
        databaseId: "db",
        columnSchema: [],
        joins: { j: { relationship: "many_to_one", ...join } },
      },
    },
  ],
});
const version = (chart: object) => ({
  id: "v",
  visualizationId: "z",
  versionOrdinal: 1,
  state: "draft",
  vizSpec: {},
  dataBindings: [],
  contentHash: "h",
  chart: { rowCount: 1, diagnostics: [], ...chart },
});

it.each([
  [
    "GetCliSkillAvailability",
    { slack: true, notion: true, metabase: true, looker: true, newer: 1 },
    true,
  ],
  ["GetCliSkillAvailability", { notion: true, metabase: true, looker: true }, false],
  ["GetInvestigationContext", null, true],
  ["ListDatasetSummaries", { items: [], nextCursor: null }, true],
  ["ListDatasetSummaries", { items: [] }, false],
  [
    "GetSqlValidationMetadata",
    dataset({ conditionType: "field", localField: "a", foreignField: "b", onSql: null }),
    true,
  ],
  [
    "GetSqlValidationMetadata",
    dataset({ conditionType: "field", localField: "a", foreignField: "b", onSql: "a = b" }),
    false,
  ],
  [
    "GetSqlValidationMetadata",
    dataset({ conditionType: "predicate", localField: "a", onSql: "a = b" }),
    false,
  ],
  ["CreateVisualizationVersion", version({ dataReduction: null }), true],
  ["CreateVisualizationVersion", version({}), false],
  [
    "GetDocumentationApplyOperation",
    { status: "failed", operationId: "o", error: { _tag: "AgentRpcError", message: "m" } },
    true,
  ],
  ["WebFetch", { url: "u", content: "", truncated: false, untrustedExternalContext: false }, false],
])("accepts a result only if it is valid: result %# of %s", (operation, success, isSound) => {
  expect(problemsOf(schemaOf(operation, "successSchema"), success).length === 0).toBe(isSound);
});

it("removes an agent id's prefix once, and accepts all times from 1970 that a date can hold", () => {
  expect(Schema.decodeSync(AgentId)(`a-${ID}`)).toBe(ID);
  expect(Schema.encodeSync(AgentId)(ID)).toBe(ID);
  const LATEST = 8_640_000_000_000_000;
  expect([0, LATEST, -1, LATEST + 1, 0.5].map((at) => Schema.is(EpochMillis)(at))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ]);
});

it("gives a script without declared effects empty lists of effects", () => {
  const decoded = Schema.decodeUnknownSync(schemaOf("AttachAutomationScript", "payloadSchema"));
  const none = { sources: [], api: [], mcp: [], state: [] };
  expect(decoded(script({}))).toMatchObject({ effects: none });
  expect(decoded(script({ effects: {} }))).toMatchObject({ effects: none });
});

describe("element documents", () => {
  const elements = (...inserted: object[]) => ({
    agentId: ID,
    artifactId: ID,
    parentElementId: null,
    elements: inserted,
  });
  const operations = (...ops: object[]) => ({ agentId: ID, artifactId: ID, ops });

  it("reports every problem in a subtree of elements, unknown keys included", () => {
    const tree = { tag: "p", style: 1, children: [{ kind: "image", text: 2 }] };
    expect(problemsOf(schemaOf("AppendKAppElements", "payloadSchema"), elements(tree))).toEqual([
      'elements.0.style: is unexpected, expected: "id" | "kind" | "tag" | "attrs" | "text" | "children"',
      'elements.0.children.0.kind: Expected "element", actual "image"',
      'elements.0.children.0.kind: Expected "text", actual "image"',
      'elements.0.children.0.kind: Expected "component", actual "image"',
      "elements.0.children.0.text: Expected string, actual 2",
      "elements.0.children.0.text: Expected null, actual 2",
    ]);
  });

  it("accepts an entry with one element operation, but not with two", () => {
    const row = {
      id: "e",
      parentElementId: null,
      sortOrder: 0,
      kind: "text",
      tag: null,
      attrs: {},
      text: "",
    };
    const problems = (op: object) =>
      problemsOf(schemaOf("BatchKAppElementOps", "payloadSchema"), operations(op));
    expect(problems({ delete: "e" })).toEqual([]);
    expect(problems({ upsert: row })).toEqual([]);
    expect(problems({ upsert: row, delete: "e" })).not.toEqual([]);
    expect(problems({ upsert: { ...row, newer: 1 } })).not.toEqual([]);
  });
});
