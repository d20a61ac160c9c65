/** The system views of Trino. */
import { type SystemCatalogTable, view } from "./format.ts";

export const trinoSystemCatalog: SystemCatalogTable = {
  "INFORMATION_SCHEMA.TABLES": view("The tables and views of a catalog.", [
    ["table_catalog", "VARCHAR", "Catalog that holds the table or view."],
    ["table_schema", "VARCHAR", "Schema that holds the table or view."],
    ["table_name", "VARCHAR", "Name of the table or view."],
    ["table_type", "VARCHAR", "Kind of the object, such as BASE TABLE or VIEW."],
  ]),
  "INFORMATION_SCHEMA.COLUMNS": view("The columns of a catalog's tables and views.", [
    ["table_catalog", "VARCHAR", "Catalog that holds the table or view."],
    ["table_schema", "VARCHAR", "Schema that holds the table or view."],
    ["table_name", "VARCHAR", "Name of the table or view."],
    ["column_name", "VARCHAR", "Name of the column."],
    ["ordinal_position", "BIGINT", "Position of the column in its table, counted from 1."],
    ["column_default", "VARCHAR", "Expression that gives the column's default value."],
    ["is_nullable", "VARCHAR", "YES when the column may hold NULL, else NO."],
    ["data_type", "VARCHAR", "Name of the column's data type."],
  ]),
  "INFORMATION_SCHEMA.SCHEMATA": view("The schemas of a catalog.", [
    ["catalog_name", "VARCHAR", "Catalog that holds the schema."],
    ["schema_name", "VARCHAR", "Name of the schema."],
  ]),
  "INFORMATION_SCHEMA.VIEWS": view("The views of a catalog with their queries.", [
    ["table_catalog", "VARCHAR", "Catalog that holds the table or view."],
    ["table_schema", "VARCHAR", "Schema that holds the table or view."],
    ["table_name", "VARCHAR", "Name of the table or view."],
    ["view_definition", "VARCHAR", "Query that defines the view."],
  ]),
  "INFORMATION_SCHEMA.TABLE_PRIVILEGES": view("The rights granted on tables.", [
    ["grantor", "VARCHAR", "Who granted the right."],
    ["grantor_type", "VARCHAR", "Whether the grantor is a USER or a ROLE."],
    ["grantee", "VARCHAR", "Who holds the right."],
    ["grantee_type", "VARCHAR", "Whether the holder is a USER or a ROLE."],
    ["table_catalog", "VARCHAR", "Catalog that holds the table or view."],
    ["table_schema", "VARCHAR", "Schema that holds the table or view."],
    ["table_name", "VARCHAR", "Name of the table or view."],
    ["privilege_type", "VARCHAR", "The right, such as SELECT or INSERT."],
    ["is_grantable", "VARCHAR", "YES when the holder may pass the right on."],
    ["with_hierarchy", "VARCHAR", "Whether the right also holds for subtables; not used."],
  ]),
};
