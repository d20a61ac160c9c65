/** Helpers for writing the documentation of sources with a declared schema. */
import type { DcpSourceDocumentation } from "../../contract/source-definition.ts";

type Measure = NonNullable<DcpSourceDocumentation["measures"]>[number];
type Join = NonNullable<DcpSourceDocumentation["joins"]>[number];

export function documentation(source: {
  readonly revision: string;
  readonly dataset: string;
  readonly reference: readonly [label: string, url: string];
  readonly measures: readonly Measure[];
  readonly joins?: readonly Join[];
}): DcpSourceDocumentation {
  const {
    revision,
    dataset,
    reference: [label, url],
    measures,
    joins = [],
  } = source;
  return {
    mode: "declared_schema",
    revision,
    datasetDescription: dataset,
    references: [{ label, url }],
    measures,
    joins,
  };
}

export function count(name: string, description: string): Measure {
  return { name, description, sql: "*", type: "count" };
}

export function sum(name: string, column: string, description: string): Measure {
  return { name, description, sql: column, type: "sum" };
}

export function formula(name: string, sql: string, description: string): Measure {
  return { name, description, sql, type: "number" };
}

/** Describes a join in which many rows of this source belong to one row of the other source. */
export function join(
  localField: string,
  foreignSourceKey: string,
  foreignField: string,
  description: string,
): Join {
  return {
    foreignSourceKey,
    description,
    localField,
    foreignField,
    relationship: "many_to_one",
    joinIntent: "enrichment",
  };
}
