/** Test data: the documented datasets of a small shop. */
import type { DatasetCatalog, DatasetCatalogEntry } from "../../sql/dataset-catalog.ts";

/**
 * An example of `columns` is "id INT; state VARCHAR = open paid NULL". The words after "=" are the
 * values that the column's profile lists.
 */
export function dataset(
  name: string,
  columns: string,
  more?: Partial<DatasetCatalogEntry>,
): DatasetCatalogEntry {
  const columnSchema = columns.split(/;\s+/).map((column) => {
    const [, name = "", type = "", profile] = /^(\w+) ([^=]+?)(?: = (.*))?$/.exec(column) ?? [];
    const listed = profile?.split(" ") ?? [];
    const enumValues = listed.filter((value) => value !== "NULL");
    const nullPercentage = listed.includes("NULL") ? (enumValues.length > 0 ? 5 : 100) : 0;
    const lastUpdated = "2024-05-01T10:00:00Z";
    const statistics = {
      distinctValues: enumValues.length,
      enumValues,
      nullPercentage,
      lastUpdated,
    };
    return { name, type, statistics: profile ? statistics : undefined };
  });
  return { id: `id-${name}`, name, databaseId: "shop", columnSchema, ...more };
}

export const fieldJoin = (localField: string, table: string, foreignField: string) =>
  ({
    conditionType: "field",
    relationship: "many_to_one",
    localField,
    foreignDatasetId: `id-${table}`,
    foreignField,
  }) as const;

export const shop: DatasetCatalog = new Map(
  [
    dataset(
      "orders",
      "id INT; customer_id INT; amount DECIMAL; status VARCHAR; created_at TIMESTAMP; order_date DATE; tags VARCHAR[]",
      {
        dimensions: {
          state: { name: "state", type: "string", sql: "${TABLE}.status" },
          channel: { name: "channel", type: "string", sql: "sales_channel -- since 2020" },
        },
        measures: {
          revenue: { name: "revenue", type: "sum", sql: "${amount}" },
          order_count: { name: "order_count", type: "count", sql: "COUNT(${TABLE}.id)" },
        },
        joins: {
          customer: fieldJoin("customer_id", "customers", "id"),
          refund: {
            ...fieldJoin("id", "refunds", "order_id"),
            joinIntent: "enrichment",
            preserveBasePopulation: true,
          },
        },
      },
    ),
    dataset("customers", "id INT; name VARCHAR; region VARCHAR; active BOOLEAN; signup_date DATE"),
    dataset("refunds", "order_id INT; reason VARCHAR; refunded_at TIMESTAMP"),
    dataset("events", "user_id INT; kind VARCHAR; payload JSON", {
      tableMetadata: { rowCount: 100_250_000 },
      joins: {
        user: {
          conditionType: "predicate",
          relationship: "many_to_one",
          onSql: "${events}.user_id =  ${customers}.id;",
        },
      },
    }),
    dataset(
      "sales.carts",
      "id INT64; doc SUPER; labels ARRAY<STRING>; address STRUCT<city STRING, zip INT64>; items ARRAY<STRUCT<sku STRING, sent DATE, parts ARRAY<STRUCT<part STRING>>>>",
    ),
    dataset(
      "payments",
      "id INT; state VARCHAR = paid; region VARCHAR = EU NULL; method VARCHAR = card cash wire; tier INT = 1 2; live BOOLEAN = true; note VARCHAR = NULL; code CHAR(4) = ab",
    ),
    dataset("prepare", "id INT"),
  ].map((entry) => [entry.name, entry]),
);
