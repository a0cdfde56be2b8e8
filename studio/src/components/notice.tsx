import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert, X } from 'lucide-react';
import type { DragEvent, ReactNode } from 'react';
import { Toaster, toast } from 'sonner';
import { useLanguage } from '#studio/i18n/language.tsx';
import { errorText } from '#studio/platform/errorText.ts';

export type NoticeKind = 'success' | 'info' | 'warning' | 'error' | 'loading';

export interface NoticeOptions {
  /** A notice takes the place of an earlier one with the same id. */
  id?: string;
  /** A second, quieter line: the reason, or what to do about it. */
  description?: string;
  action?: { label: string; run: () => void };
  /** How long the notice stays, in milliseconds; Infinity until it is dismissed. If given, there is a close button. */
  duration?: number;
}

/** Shows the author a short notice. Pass a caught error itself, not its text. */
export function notify(kind: NoticeKind, message: ReactNode | Error, { action, ...options }: NoticeOptions = {}) {
  return toast[kind](message instanceof Error ? errorText(message) : message, {
    ...options,
    closeButton: options.duration !== undefined,
    action: action && { label: action.label, onClick: action.run },
  });
}

export function dismissNotice(id: string | number): void {
  toast.dismiss(id);
}

export const isInNotice = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest('.notice') !== null;

const ICONS = {
  success: <CircleCheck size={16} className="text-ok" />,
  info: <Info size={16} className="text-accent" />,
  warning: <TriangleAlert size={16} className="text-warn" />,
  error: <CircleAlert size={16} className="text-err" />,
  loading: <LoaderCircle size={16} className="animate-spin text-muted" />,
  close: <X />,
};

/** Lets what is dragged over a notice reach the drop zone below it. */
function makeWay({ currentTarget }: DragEvent<HTMLElement>): void {
  currentTarget.inert = true;
  addEventListener('pointermove', () => (currentTarget.inert = false), { once: true });
}

/** Notices appear below the tabs and toolbars, so that they don't cover the buttons there. */
const TOP = 136;

/** The place where a window shows its notices. Each window needs one. */
export function Notices() {
  const { t } = useLanguage();
  return (
    <div data-capture-helper="true" onDragEnter={makeWay}>
      <Toaster
        position="top-center"
        offset={TOP}
        gap={8}
        expand
        icons={ICONS}
        toastOptions={{
          unstyled: true,
          closeButtonAriaLabel: t('common.close', '关闭'),
          classNames: {
            toast: 'notice',
            actionButton: 'studio-btn studio-btn--secondary studio-btn--compact',
            closeButton: 'studio-btn studio-btn--ghost studio-btn--compact is-icon',
          },
        }}
      />
    </div>
  );
}
