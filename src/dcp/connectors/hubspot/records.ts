/** Schemas for the answers of HubSpot's CRM API. */
import { Schema } from "effect";
import { TextTable } from "../../contract/fields.ts";
import { optionalMember } from "../frame/requests.ts";

const lifecycle = { createdAt: Schema.String, updatedAt: Schema.String, archived: Schema.Boolean };
const ordered = {
  id: Schema.String,
  label: Schema.String,
  displayOrder: Schema.Number,
  ...lifecycle,
  archivedAt: optionalMember(Schema.String),
};
const paging = optionalMember(
  Schema.Struct({
    next: optionalMember(
      Schema.Struct({ after: Schema.String, link: optionalMember(Schema.String) }),
    ),
  }),
);

const Association = Schema.Struct({
  results: Schema.Array(Schema.Struct({ id: Schema.String, type: optionalMember(Schema.String) })),
  paging: optionalMember(Schema.Unknown),
});
const CrmObject = Schema.Struct({
  id: Schema.String,
  properties: Schema.Record({ key: Schema.String, value: Schema.NullOr(Schema.String) }),
  ...lifecycle,
  archivedAt: optionalMember(Schema.String),
  associations: optionalMember(Schema.Record({ key: Schema.String, value: Association })),
});
const Owner = Schema.Struct({
  id: Schema.String,
  email: optionalMember(Schema.String),
  firstName: optionalMember(Schema.String),
  lastName: optionalMember(Schema.String),
  userId: optionalMember(Schema.Number),
  userIdIncludingInactive: optionalMember(Schema.Number),
  ...lifecycle,
  type: Schema.String,
  teams: optionalMember(Schema.Array(Schema.Unknown)),
});
const Stage = Schema.Struct({
  ...ordered,
  metadata: TextTable,
  writePermissions: optionalMember(Schema.String),
});

export const CrmPage = Schema.Struct({ results: Schema.Array(CrmObject), paging });
export const OwnersPage = Schema.Struct({ results: Schema.Array(Owner), paging });
export const Pipelines = Schema.Struct({
  results: Schema.Array(Schema.Struct({ ...ordered, stages: Schema.Array(Stage) })),
});
