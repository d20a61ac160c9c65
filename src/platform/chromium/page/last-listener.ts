/**
 * Lets a guard handle the user's input after the page's last listener, even if a listener calls
 * `stopPropagation`. A guard that came earlier would take keys away from the page's editors. Sent
 * to the page as source text.
 */
export type LastListener = <Type extends keyof WindowEventMap>(
  type: Type,
  /**
   * Called before the page's listeners. Returns what to do after the last one, or undefined.
   * Waiting for the last one adds listeners to all parents of the clicked element, which can take
   * longer than all that the page does.
   */
  prepare: (event: WindowEventMap[Type]) => (() => void) | undefined,
  signal: AbortSignal,
) => void;

/**
 * `stopped` is the name of the event with which `page-world-watch.ts` reports `stopPropagation`.
 */
export function makeLastListener(stopped: string): LastListener {
  return (type, prepare, signal) => {
    const follow = (event: WindowEventMap[typeof type]) => {
      const act = event.isTrusted ? prepare(event) : undefined;
      if (!act) return;
      const over = new AbortController();
      const end = () => {
        if (over.signal.aborted) return;
        over.abort();
        act();
      };
      const path = event.composedPath();
      for (const capture of [true, false]) {
        const atNode = (seen: Event) => {
          const isAtEnd = !capture && event.currentTarget === window;
          if (seen === event && (event.cancelBubble || isAtEnd)) end();
        };
        for (const node of path)
          node.addEventListener(type, atNode, { capture, signal: over.signal });
      }
      // Called after the page has stopped an event. Acts at once if the listeners above will not
      // run any more: after `stopImmediatePropagation`, or if the page has stopped the event in a
      // closed shadow tree, or in the window's capture phase, during which they were added.
      const afterListener = (isImmediate: boolean) => {
        const { cancelBubble, currentTarget: node, eventPhase } = event;
        if (!cancelBubble || node === null) return; // the page stopped another event
        const isThisRound = node === window && eventPhase === Event.CAPTURING_PHASE;
        if (isImmediate || isThisRound || !path.includes(node)) end();
      };
      const onHint = (hint: Event) =>
        queueMicrotask(() => afterListener((hint as CustomEvent).detail === true));
      performance.addEventListener(stopped, onHint, { signal: over.signal });
      setTimeout(() => over.abort());
    };
    addEventListener(type, follow, { capture: true, signal });
  };
}
