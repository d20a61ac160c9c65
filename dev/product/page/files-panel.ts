import type { DesktopApi } from "../../../src/window-bridge/desktop-api.ts";
import { attachToNextMessage, type LocalFile } from "./attached-files.ts";
import { element, panel, result } from "./elements.ts";

const ORGANIZATION = "stand-in";

export function filesPanel(desktop: DesktopApi): HTMLElement {
  const answers = element("div", { id: "files" });
  const show = (work: Promise<string>) => answers.replaceChildren(result(work));
  const button = (id: string, label: string, work: () => Promise<string>) =>
    element("button", { id, onclick: () => show(work()) }, label);
  const fileButton = (id: string, label: string, work: (file: File) => Promise<string>) => {
    const input = element("input", { id, type: "file", hidden: true });
    input.addEventListener("change", () => {
      const [file] = input.files ?? [];
      input.value = ""; // so that picking the same file again also counts
      if (file !== undefined) show(work(file));
    });
    return [element("button", { onclick: () => input.click() }, label), input];
  };
  return panel(
    "Your files",
    "They stay on this computer, except for a folder that you send.",
    button("attach-csv", "Attach a CSV file", () => attachCsv(desktop)),
    ...fileButton("context-file", "Add a file to the chat", async (file) => {
      const added = (await desktop.prepareLocalContextFile(file)) as LocalFile;
      attachToNextMessage(added);
      return `${added.displayName} goes with your next message to the agent.`;
    }),
    ...fileButton("sql-history", "Import SQL history", async (file) => {
      const imported = (await desktop.prepareSqlHistoryZip(file)) as { queryCount: number };
      return `Imported queries: ${imported.queryCount}.`;
    }),
    button("send-folder", "Send a source folder", () => sendFolder(desktop)),
    answers,
  );
}

async function attachCsv(desktop: DesktopApi): Promise<string> {
  const file = (await desktop.selectDcpCsvFile()) as {
    localHandle: string;
    displayName: string;
    rowCount: number;
    columnSchema: { name: string; type: string }[];
  } | null;
  if (file === null) return "No file was picked.";
  const { localHandle, displayName, rowCount, columnSchema } = file;
  const dataset = { organizationId: ORGANIZATION, datasetId: displayName };
  await desktop.bindLocalCsvDataset({ localHandle, ...dataset });
  const columns = columnSchema.map(({ name, type }) => `${name} (${type})`).join(", ");
  return `${displayName} is attached. Rows: ${rowCount}. Columns: ${columns}.`;
}

async function sendFolder(desktop: DesktopApi): Promise<string> {
  const folderPath = await desktop.selectFolder();
  if (folderPath === null) return "No folder was picked.";
  const { archivePath, repoName, fileCount } = (await desktop.createRepoArchive({
    folderPath,
  })) as { archivePath: string; repoName: string; fileCount: number };
  const presignedUrl = `${location.origin}/uploads/${crypto.randomUUID()}`;
  const sent = (await desktop.uploadRepoArchive({ archivePath, presignedUrl })) as {
    success: boolean;
    error?: string;
  };
  if (!sent.success) throw new Error(sent.error);
  return `${repoName} was sent. Files: ${fileCount}.`;
}
