/*
 * Shows a help bubble driven by one three-way state: closed, hovered or pinned. The button and the
 * bubble share the same pointer handlers, so they act as one area: leaving it starts a timer, and
 * entering either part again cancels it. A click pins the bubble or closes a pinned one, while a
 * close request from the popover itself, such as on Escape, closes it in either state.
 */
import { Popover } from '@base-ui/react/popover';
import { CircleHelp } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { topDialogZIndex } from '../dialog/layers.ts';
import { useWindowDocument } from '../windowDocument.ts';

/** Long enough to move the pointer from the button into the bubble. */
const CLOSE_DELAY_MS = 150;

/** A question mark that shows a help text while the pointer is on it, or after a click until the next one. */
export function InspectorHelpPopover({ text, label }: { text: string; label: string }) {
  const { document } = useWindowDocument();
  const [shown, setShown] = useState<'no' | 'hovered' | 'pinned'>('no');
  const closing = useRef<number>(undefined);
  useEffect(() => () => window.clearTimeout(closing.current), []);

  // Clears the pending close first. Otherwise a timer started on leaving the button would still
  // shut the bubble after the pointer has reached it or a click has pinned it.
  const show = (next: typeof shown) => {
    window.clearTimeout(closing.current);
    setShown(next);
  };
  const hover = {
    onPointerEnter: () => show(shown === 'pinned' ? 'pinned' : 'hovered'),
    onPointerLeave: () => {
      // A pinned bubble starts no timer, so it stays when the pointer leaves.
      if (shown === 'hovered') closing.current = window.setTimeout(() => setShown('no'), CLOSE_DELAY_MS);
    },
  };

  return (
    <Popover.Root open={shown !== 'no'} onOpenChange={(open) => !open && show('no')}>
      <Popover.Trigger
        {...hover}
        className="inspector-help-trigger"
        aria-label={label}
        onClick={(event) => {
          // Without this, Base UI's own click handling could ask to close a bubble that hovering
          // has opened, just as the click pins it.
          event.preventBaseUIHandler();
          event.preventDefault();
          // A card header around the button would take the bubbling click as a toggle.
          event.stopPropagation();
          show(shown === 'pinned' ? 'no' : 'pinned');
        }}
      >
        <CircleHelp />
      </Popover.Trigger>
      <Popover.Portal container={document.body}>
        <Popover.Positioner
          side="right"
          align="start"
          sideOffset={6}
          collisionPadding={8}
          style={{ zIndex: Math.max(12010, topDialogZIndex() + 1) }}
        >
          <Popover.Popup
            {...hover}
            className="popover-panel inspector-help-content"
            initialFocus={false}
            finalFocus={false}
          >
            {text
              .split(/[\r\n]+/)
              .filter(Boolean)
              .map((paragraph) => (
                <p key={paragraph}>{paragraph}</p>
              ))}
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  );
}
