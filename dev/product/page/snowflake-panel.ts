import type { SnowflakeMetadata } from "../../../src/contract/desktop-contract/warehouse.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { columns, element, field, panel, result, row, rowsTable } from "./elements.ts";

const ROLE_STATES = {
  available: "",
  oauth_blocked: "not available with a browser sign-in",
  unavailable: "not granted to you",
};

/**
 * Shows the warehouses, databases and roles that a Snowflake account offers to the signed-in user.
 */
export function snowflakePanel(desktop: DesktopApi): HTMLElement {
  const account = element("input", {
    id: "snowflake-account",
    placeholder: "myorg-myaccount",
    required: true,
  });
  const look = element("button", { id: "snowflake-discover" }, "Connect");
  const answer = element("div", { id: "snowflake-answer" });
  const discover = (event: SubmitEvent) => {
    event.preventDefault();
    look.disabled = true;
    const found = desktop
      .snowflakeDiscover(account.value.trim())
      .finally(() => (look.disabled = false));
    answer.replaceChildren(
      result(found.then((metadata) => showAccount(metadata as typeof SnowflakeMetadata.Type))),
    );
  };
  return panel(
    "Your Snowflake account",
    "The first time, your browser opens for the sign-in. The tokens stay on this desktop.",
    element("form", { onsubmit: discover }, row(field("Account", account), look)),
    answer,
  );
}

function showAccount(found: typeof SnowflakeMetadata.Type): HTMLElement {
  const list = (
    title: string,
    current: string | null,
    entries: readonly (readonly [name: string, note?: string])[],
  ) =>
    rowsTable(
      [{ name: title }, { name: "" }],
      entries.map(([name, note = ""]) => [name, name === current ? "in use" : note]),
    );
  return columns(
    list(
      "Warehouses",
      found.currentWarehouse,
      found.warehouses.map((name) => [name]),
    ),
    list(
      "Databases",
      found.currentDatabase,
      found.databases.map((name) => [name]),
    ),
    list(
      "Roles",
      found.currentRole,
      found.roles.map(({ name, status }) => [name, ROLE_STATES[status]]),
    ),
  );
}
