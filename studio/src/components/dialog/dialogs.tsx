import { type ComponentType, createContext, type ReactNode, Suspense, useContext, useMemo, useState } from 'react';
import { notify } from '../notice.tsx';
import { ViewBoundary } from '../ViewBoundary.tsx';
import { AskedAgain, useDialogLayer } from './layers.ts';

/** A dialog's component, with any properties. The dialog stack adds `open` and the closing handlers. */
export type DialogComponent = ComponentType<never>;
export type DialogProps = Readonly<Record<string, unknown>>;

export interface DialogOptions {
  /** Identifies the dialog. Opening an open dialog again brings its window to the front. */
  id?: string;
  zIndex?: number;
  /** Aborting it closes the dialog without an answer. */
  signal?: AbortSignal;
}

export type DialogPush = (component: DialogComponent, props: DialogProps, options?: DialogOptions) => string;

interface DialogInstance {
  id: string;
  component: DialogComponent;
  props: DialogProps;
  isUnasked: boolean;
  askedAgain: number;
}

interface DialogActions {
  /** Opens a dialog on top and returns its id. If a dialog with this id is already open, no second one opens. */
  push: DialogPush;
  /** Closes the newest dialog. */
  pop: () => void;
  /** Closes the oldest dialog. */
  shift: () => void;
  close: (id: string) => void;
  clear: () => void;
}

interface DialogStack extends DialogActions {
  /** Oldest first. */
  dialogs: readonly DialogInstance[];
}

const DialogContext = createContext<DialogStack | null>(null);

export function useDialog(): DialogStack {
  const stack = useContext(DialogContext);
  if (!stack) throw new Error('useDialog must be used within a DialogProvider');
  return stack;
}

const newDialogId = () => `dialog_${Date.now()}_${Math.random().toString(36).slice(2, 11)}`;

/** Whether a click or key press is being handled, up to the first wait for something outside the page. */
const isAuthorActing = () => 'view' in (window.event ?? {});

export function DialogProvider({ children }: { children: ReactNode }) {
  const [dialogs, setDialogs] = useState<readonly DialogInstance[]>([]);
  const actions = useMemo<DialogActions>(() => {
    const close = (id: string) => setDialogs((open) => open.filter((dialog) => dialog.id !== id));
    return {
      push(component, props, options) {
        const id = options?.id || newDialogId();
        const isUnasked = !isAuthorActing();
        setDialogs((open) =>
          open.some((dialog) => dialog.id === id)
            ? open.map((dialog) => (dialog.id === id ? { ...dialog, askedAgain: dialog.askedAgain + 1 } : dialog))
            : [...open, { id, component, props, isUnasked, askedAgain: 0 }],
        );
        options?.signal?.addEventListener('abort', () => close(id));
        return id;
      },
      pop: () => setDialogs((open) => open.slice(0, -1)),
      shift: () => setDialogs((open) => open.slice(1)),
      close,
      clear: () => setDialogs([]),
    };
  }, []);
  const stack = useMemo(() => ({ dialogs, ...actions }), [dialogs, actions]);
  return <DialogContext value={stack}>{children}</DialogContext>;
}

/** Draws every open dialog. */
export function DialogHost() {
  const { dialogs } = useDialog();
  return dialogs.map((instance) => <DialogLayer key={instance.id} instance={instance} />);
}

/** Takes a place in the dialog stack while the dialog's code loads, so that the page behind runs no shortcuts. */
function KeysOnHold() {
  useDialogLayer();
  return null;
}

type Handler = (...args: unknown[]) => void;

/** Shows one dialog, and closes it once the opener's handler has run. If the handler throws, the dialog stays open. */
function DialogLayer({ instance }: { instance: DialogInstance }) {
  const { close } = useDialog();
  const { id, props } = instance;
  const View = instance.component as ComponentType<Record<string, unknown>>;
  const thenClose =
    (handler: unknown): Handler =>
    (...args) => {
      (handler as Handler | undefined)?.(...args);
      close(id);
    };
  const giveUp = (error: Error) => {
    close(id);
    notify('error', error);
  };
  return (
    <ViewBoundary onFailure={giveUp}>
      <AskedAgain value={instance.askedAgain}>
        <Suspense fallback={<KeysOnHold />}>
          <View
            isUnasked={instance.isUnasked}
            {...props}
            open
            onCancel={thenClose(props.onCancel)}
            onConfirm={thenClose(props.onConfirm)}
            onAlwaysAllow={props.onAlwaysAllow ? thenClose(props.onAlwaysAllow) : undefined}
          />
        </Suspense>
      </AskedAgain>
    </ViewBoundary>
  );
}
