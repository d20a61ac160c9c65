/** Tells a person on the screen why there is no window, with whatever command the system has for it. */
import { spawn } from "node:child_process";
import { findOnPath } from "../../base/find-on-path.ts";

const COMMANDS: readonly { name: string; args: (title: string, text: string) => string[] }[] = [
  {
    name: "zenity",
    args: (title, text) => ["--error", "--no-markup", `--title=${title}`, `--text=${text}`],
  },
  { name: "kdialog", args: (title, text) => [`--title=${title}`, "--error", text] },
  {
    name: "osascript",
    args: (title, text) => {
      const [message, details] = [title, text].map((part) => JSON.stringify(part));
      return ["-e", `display alert ${message} message ${details} as critical`];
    },
  },
  { name: "notify-send", args: (title, text) => ["--urgency=critical", title, text] },
];

/** Never fails. The notice outlives this process, which is just ending. */
export function showFailure(title: string, text: string): void {
  const command = COMMANDS.find(({ name }) => findOnPath(name) !== undefined);
  if (command === undefined) return;
  const notice = spawn(command.name, command.args(title, text), {
    stdio: "ignore",
    detached: true,
  });
  notice.on("error", () => {}); // it stands in the log too
  notice.unref();
}
