/** What HubSpot's CRM API answers. */
import { Schema } from "effect";
import { TextTable } from "../../contract/fields.ts";
import { maybe } from "../frame/requests.ts";

const lifecycle = { createdAt: Schema.String, updatedAt: Schema.String, archived: Schema.Boolean };
const ordered = {
  id: Schema.String,
  label: Schema.String,
  displayOrder: Schema.Number,
  ...lifecycle,
  archivedAt: maybe(Schema.String),
};
const paging = maybe(
  Schema.Struct({
    next: maybe(Schema.Struct({ after: Schema.String, link: maybe(Schema.String) })),
  }),
);

const Association = Schema.Struct({
  results: Schema.Array(Schema.Struct({ id: Schema.String, type: maybe(Schema.String) })),
  paging: maybe(Schema.Unknown),
});
const CrmObject = Schema.Struct({
  id: Schema.String,
  properties: Schema.Record({ key: Schema.String, value: Schema.NullOr(Schema.String) }),
  ...lifecycle,
  archivedAt: maybe(Schema.String),
  associations: maybe(Schema.Record({ key: Schema.String, value: Association })),
});
const Owner = Schema.Struct({
  id: Schema.String,
  email: maybe(Schema.String),
  firstName: maybe(Schema.String),
  lastName: maybe(Schema.String),
  userId: maybe(Schema.Number),
  userIdIncludingInactive: maybe(Schema.Number),
  ...lifecycle,
  type: Schema.String,
  teams: maybe(Schema.Array(Schema.Unknown)),
});
const Stage = Schema.Struct({
  ...ordered,
  metadata: TextTable,
  writePermissions: maybe(Schema.String),
});

export const CrmPage = Schema.Struct({ results: Schema.Array(CrmObject), paging });
export const OwnersPage = Schema.Struct({ results: Schema.Array(Owner), paging });
export const Pipelines = Schema.Struct({
  results: Schema.Array(Schema.Struct({ ...ordered, stages: Schema.Array(Stage) })),
});
