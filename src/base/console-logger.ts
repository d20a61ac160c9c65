/** Writes log lines of effects to the console as they are, each level to its own function. */
import { Cause, Logger, LogLevel } from "effect";

const consoleLogger = Logger.make(({ logLevel, message, cause }) => {
  const parts = Array.isArray(message) ? message : [message];
  const causes = Cause.isEmpty(cause) ? [] : [Cause.pretty(cause)];
  const write = LogLevel.greaterThanEqual(logLevel, LogLevel.Error)
    ? console.error
    : LogLevel.greaterThanEqual(logLevel, LogLevel.Warning)
      ? console.warn
      : console.log;
  write(...parts, ...causes);
});

export const layerConsoleLogger = Logger.replace(Logger.defaultLogger, consoleLogger);
