import { createContext, type FocusEvent, type ReactNode, useEffect, useMemo, useState } from 'react';
import { useView } from '#studio/state/view/viewState.ts';
import { cancelFlexJob, requestCull, requestMount } from './flexQueue.ts';
import { useSoftCulling, useStartsCulled } from './softCulling.tsx';

/** How long a card stays off screen before its preview is dropped, so that a short look elsewhere drops none. */
const DEFAULT_CULL_DEBOUNCE_MS = 300;

interface KeepAlive {
  acquire: (token: string) => void;
  release: (token: string) => void;
}

/** Lets a card's content keep its layer mounted. Unused so far. */
const FlexKeepAliveContext = createContext<KeepAlive | null>(null);

interface NodeFlexLayerProps {
  nodeId: string;
  keepMounted?: boolean;
  cullDebounceMs?: number;
  className?: string;
  placeholderClassName?: string;
  children: ReactNode;
}

/** Mounts costly content of a card only while the card is near the view or in use. A placeholder keeps its place. */
export function NodeFlexLayer({
  nodeId,
  keepMounted = false,
  cullDebounceMs = DEFAULT_CULL_DEBOUNCE_MS,
  className,
  placeholderClassName,
  children,
}: NodeFlexLayerProps) {
  const isOffScreen = useSoftCulling(nodeId);
  const isSelected = useView(({ selectedNodeIds }) => selectedNodeIds.includes(nodeId));
  const [hasFocus, setHasFocus] = useState(false);
  const [isBusy, keepAlive] = useKeepAlive();
  const isWanted = !isOffScreen || keepMounted || isSelected || hasFocus || isBusy;

  const [isCulled, setIsCulled] = useState(useStartsCulled());
  useEffect(() => {
    if (isWanted !== isCulled) return undefined;
    const job = () => setIsCulled(!isWanted);
    const timer = isWanted ? undefined : setTimeout(() => requestCull(nodeId, job), cullDebounceMs);
    if (isWanted) requestMount(nodeId, job);
    return () => {
      clearTimeout(timer);
      cancelFlexJob(nodeId, job);
    };
  }, [nodeId, isWanted, isCulled, cullDebounceMs]);

  return (
    <div
      className={className}
      data-flex-culled={isCulled}
      onFocus={() => setHasFocus(true)}
      onBlur={({ currentTarget, relatedTarget }: FocusEvent) => setHasFocus(currentTarget.contains(relatedTarget))}
    >
      {isCulled ? (
        <div className={placeholderClassName} aria-hidden />
      ) : (
        <FlexKeepAliveContext value={keepAlive}>{children}</FlexKeepAliveContext>
      )}
    </div>
  );
}

function useKeepAlive(): [boolean, KeepAlive] {
  const [tokens, setTokens] = useState<readonly string[]>([]);
  const keepAlive = useMemo<KeepAlive>(
    () => ({
      acquire: (token) => setTokens((held) => (held.includes(token) ? held : [...held, token])),
      release: (token) => setTokens((held) => held.filter((other) => other !== token)),
    }),
    [],
  );
  return [tokens.length > 0, keepAlive];
}
