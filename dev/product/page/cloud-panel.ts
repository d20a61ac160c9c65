/**
 * Both sides of work from the cloud: forms that request work, and switches with which the user lets
 * this desktop do it.
 */
import { errorMessage } from "../../../src/base/error-cause.ts";
import type { LocalDesktopSourceState } from "../../../src/contract/desktop-contract/preferences.ts";
import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import {
  SAMPLE_SOURCE_ID,
  type ShownAgent,
  type ShownRequest,
  type ShownWork,
} from "../cloud/records.ts";
import { askCloud, linkDesktopToCloud, pause, whoIsSignedIn } from "./cloud-link.ts";
import {
  columns,
  element,
  field,
  panel,
  row,
  rowsTable,
  stateBadge,
  type WorkState,
} from "./elements.ts";

const SAMPLE_SQL = "select customer, amount, paid\nfrom sales.orders\norder by amount desc";
const SAMPLE_TASK = "Say hello from my desktop.";
const REFRESH_MS = 400;

/** What is shown for each status of a request or an agent. */
const BADGES: Record<string, readonly [WorkState, string]> = {
  pending: ["waiting", "waiting"],
  in_progress: ["running", "running"],
  running: ["running", "running"],
  completed: ["done", "done"],
  canceled: ["waiting", "cancelled"],
};

export function cloudPanel(desktop: DesktopApi): HTMLElement {
  const notice = element("output", { id: "cloud-notice" });
  const content = element("div");
  const tell = (text: string, className = "quiet") =>
    Object.assign(notice, { textContent: text, className, hidden: text === "" });
  const fail = (error: unknown) => void tell(errorMessage(error), "failed");

  async function run(): Promise<void> {
    const person = await whoIsSignedIn();
    if (person === undefined) {
      desktop.stopZero();
      return void tell("To send work to this computer, sign in at the lower left.");
    }
    tell("The cloud is starting. That takes about 20 seconds.");
    await linkDesktopToCloud(desktop, person);

    const requests = element("div", { id: "cloud-requests" });
    const agents = element("div", { id: "cloud-agents" });
    const ask = (path: string, posted?: string) =>
      askCloud<ShownWork>(path, posted).then(show, fail);
    const show = (work: ShownWork) => {
      tell("");
      showList(requests, work.requests, (one) => requestCard(one, () => ask("/cancel", one.id)));
      showList(agents, work.agents, agentCard);
    };
    const form = (name: "query" | "agent", label: string, sample: string, action: string) => {
      const className = name === "query" ? "code" : "";
      const input = element("textarea", { id: `cloud-${name}`, className, value: sample, rows: 3 });
      input.spellcheck = false;
      const onclick = () => input.value.trim() && ask(`/${name}`, input.value);
      const send = element("button", { id: `send-${name}`, className: "primary", onclick }, action);
      return [field(label, input), send];
    };
    content.append(
      await switches(desktop, person.orgId, fail),
      columns(
        element("div", {}, ...form("query", "SQL for BigQuery", SAMPLE_SQL, "Run query"), requests),
        element(
          "div",
          {},
          ...form("agent", "Task for an agent", SAMPLE_TASK, "Start agent"),
          agents,
        ),
      ),
    );
    for (;;) await ask("/work").then(() => pause(REFRESH_MS));
  }

  run().catch(fail);
  return panel(
    "Work from the cloud",
    "What you start here goes to the cloud, which hands it to this computer. A query uses your own warehouse account: your browser opens so that you can sign in.",
    notice,
    content,
  );
}

async function switches(desktop: DesktopApi, orgId: string, fail: (error: unknown) => void) {
  const { autoSyncPref, localDesktopSourceState } = desktop;
  const checkBox = (id: string, set: (checked: boolean) => Promise<unknown>) => {
    const box = element("input", { id, type: "checkbox" });
    box.addEventListener("change", () => set(box.checked).catch(fail));
    return box;
  };
  const autoSync = checkBox("auto-sync", (checked) => autoSyncPref.set(checked));
  const source = checkBox("source-enabled", (enabled) =>
    localDesktopSourceState.set({ orgId, databaseConfigId: SAMPLE_SOURCE_ID, enabled }),
  );
  const showAutoSync = (pref: unknown) => {
    autoSync.checked = (pref as { autoSyncEnabled: boolean }).autoSyncEnabled;
  };
  const showSource = (state: unknown) => {
    source.checked = !(state as typeof LocalDesktopSourceState.Type).sources.some(
      (one) => one.orgId === orgId && one.databaseConfigId === SAMPLE_SOURCE_ID && !one.enabled,
    );
  };
  autoSyncPref.onChange(showAutoSync);
  localDesktopSourceState.onChange(showSource);
  showAutoSync(await autoSyncPref.get());
  showSource(await localDesktopSourceState.get());
  return row(
    field("Take work from the cloud", autoSync),
    field("Allow queries on the BigQuery sample", source),
  );
}

/** Replaces only cards that have changed, so that focus, selection and scroll position stay. */
function showList<Item>(
  list: HTMLElement,
  items: readonly Item[],
  cardOf: (item: Item) => HTMLElement,
): void {
  const old = [...list.children] as HTMLElement[];
  const cards = items.map((item) => {
    const shown = JSON.stringify(item);
    const card = old.find((one) => one.dataset["shown"] === shown) ?? cardOf(item);
    card.dataset["shown"] = shown;
    return card;
  });
  for (const card of old) if (!cards.includes(card)) card.remove();
  cards.forEach((card, at) => {
    if (list.children[at] !== card) list.insertBefore(card, list.children[at] ?? null);
  });
}

function requestCard(request: ShownRequest, cancel: () => unknown): HTMLElement {
  const { sql, status, errorMessage, result } = request;
  const isOpen = status === "pending" || status === "in_progress";
  const card = workCard(status, element("code", {}, sql ?? ""), errorMessage);
  if (isOpen) card.firstElementChild!.append(element("button", { onclick: cancel }, "Cancel"));
  if (result === undefined) return card;
  const { rows, rowCount } = result;
  card.append(rowsTable(result.columns, rows));
  if (rows.length < rowCount) {
    card.append(element("small", {}, `The first ${rows.length} of ${rowCount} rows.`));
  }
  return card;
}

function agentCard({ status, task, answer, failureReason }: ShownAgent): HTMLElement {
  const card = workCard(status, element("span", {}, task), failureReason);
  if (answer !== "") card.append(element("output", {}, answer));
  return card;
}

function workCard(status: string, asked: HTMLElement, failure: string | null): HTMLElement {
  const [state, label] = BADGES[status] ?? ["failed", status];
  asked.title = asked.textContent;
  const card = element("article", { className: "work" }, row(stateBadge(state, label), asked));
  if (failure) card.append(element("output", { className: "failed" }, failure));
  return card;
}
