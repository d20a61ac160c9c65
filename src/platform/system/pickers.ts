/** Opens the system's own pickers for files and folders, with the first suitable command. */
import { spawn } from "node:child_process";
import { killWhenMainEnds } from "../../base/clean-up-after-exit.ts";
import { findOnPath } from "../../base/find-on-path.ts";

export interface PickerOptions {
  readonly kind: "file" | "folder";
  readonly title: string;
  readonly startIn?: string;
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[];
  readonly signal: AbortSignal;
}
export type Picker = (options: PickerOptions) => Promise<string | null>;

/** Returns undefined if the system has no such command. */
export function findPicker(): Picker | undefined {
  const command = PICKERS.find(({ name }) => findOnPath(name) !== undefined);
  return command && ((options) => pick(command.name, command.args(options), options.signal));
}

const PICKERS: readonly { name: string; args: (options: PickerOptions) => string[] }[] = [
  {
    name: "zenity",
    args: ({ kind, title, startIn, filters }) => [
      "--file-selection",
      `--title=${title}`,
      ...(kind === "folder" ? ["--directory"] : []),
      ...(startIn === undefined ? [] : [`--filename=${startIn}/`]),
      ...filters.map(
        ({ name, extensions }) =>
          `--file-filter=${name} | ${extensions.map(anyCasePattern).join(" ")}`,
      ),
    ],
  },
  {
    name: "kdialog",
    args: ({ kind, title, startIn = ".", filters }) => [
      `--title=${title}`,
      ...(kind === "folder" ? ["--getexistingdirectory", startIn] : ["--getopenfilename", startIn]),
      ...(filters.length === 0
        ? []
        : [
            filters
              .map(
                ({ name, extensions }) => `${name} (${extensions.map(anyCasePattern).join(" ")})`,
              )
              .join("\n"),
          ]),
    ],
  },
  {
    name: "osascript",
    args: ({ kind, title, startIn, filters }) => {
      const types = filters.flatMap(({ extensions }) => extensions).filter((type) => type !== "*");
      const script = [
        `choose ${kind} with prompt ${JSON.stringify(title)}`,
        ...(types.length === 0 ? [] : [`of type {${types.map((type) => `"${type}"`).join(", ")}}`]),
        ...(startIn === undefined
          ? []
          : [`default location POSIX file ${JSON.stringify(startIn)}`]),
      ];
      // Without `activate`, the picker can open behind the window.
      return ["-e", "activate", "-e", `POSIX path of (${script.join(" ")})`];
    },
  },
];

/** Turns `csv` into `*.[cC][sS][vV]`. */
function anyCasePattern(extension: string): string {
  if (extension === "*") return "*";
  const letters = extension.replaceAll(
    /[a-z]/gi,
    (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`,
  );
  return `*.${letters}`;
}

function pick(command: string, args: string[], signal: AbortSignal): Promise<string | null> {
  return new Promise((resolve, reject) => {
    const picker = spawn(command, args, { stdio: ["ignore", "pipe", "ignore"], signal });
    killWhenMainEnds(picker);
    let text = "";
    picker.stdout.setEncoding("utf8").on("data", (chunk: string) => (text += chunk));
    picker.on("error", (error) => (signal.aborted ? resolve(null) : reject(error)));
    picker.on("close", (code) => {
      if (code === 0 && text !== "") resolve(text.replace(/\n$/, ""));
      else if (code === 0 || code === 1 || signal.aborted) resolve(null); // cancelled
      else reject(new Error(`${command} answered ${code}`));
    });
  });
}
