/**
 * Lets a guard act on the user's input after the page's last listener, also when the page stops the
 * event on its way. Acting earlier would take keys from editors. Travels to the window as text.
 */
export type LastListener = <Type extends keyof WindowEventMap>(
  type: Type,
  act: (event: WindowEventMap[Type]) => void,
  signal: AbortSignal,
) => void;

/** `stopped` names the hint of `page-world-watch.ts`. */
export function makeLastListener(stopped: string): LastListener {
  return (type, act, signal) => {
    const follow = (event: WindowEventMap[typeof type]) => {
      if (!event.isTrusted) return;
      const over = new AbortController();
      const end = () => {
        if (over.signal.aborted) return;
        over.abort();
        act(event);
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
      // Three kinds of stop leave no turn for the listeners above: an immediate one, one in the round
      // that is running now, and one within a closed shadow tree.
      const afterListener = (isImmediate: boolean) => {
        const { cancelBubble, currentTarget: node, eventPhase } = event;
        if (!cancelBubble || node === null) return; // the hint was about another event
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
