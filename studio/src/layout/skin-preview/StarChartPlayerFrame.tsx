/*
 * Runs the player's star chart page in an iframe and keeps it in step with the props. The page
 * speaks first: its ready message resets the sender and raises `asked`, which sets off the effect
 * that posts. That effect sends one INIT_STARCHART and then an update for each later change, until
 * the page loads again and the exchange starts over.
 */
import { type Ref, useEffect, useEffectEvent, useImperativeHandle, useRef, useState } from 'react';
import {
  type StarChartCommand,
  type StarChartEvent,
  type StarChartProps,
  STUDIO_BRIDGE_VERSION,
  WorkSender,
} from '#core';
import { useLanguage } from '#studio/i18n/language.tsx';
import { usePlayerChords } from '#studio/layout/simulator/playerChords.ts';
import { resolveModulePlayerUrl } from '#studio/layout/simulator/playerPages.ts';
import { projectSnapshotForPlayback } from '#studio/layout/simulator/StorySession.ts';
import { linkToPlayer } from './playerLink.ts';

/**
 * Leaves out the two commands that carry props, since `zoom` posts nothing but a type.
 */
export type ZoomCommand = Exclude<StarChartCommand['type'], 'INIT_STARCHART' | 'UPDATE_STARCHART_PROPS'>;

interface StarChartPlayerFrameProps extends StarChartProps {
  ref: Ref<{ zoom: (command: ZoomCommand) => void }>;
  projectRoot: string | null;
  onEvent: (event: StarChartEvent) => void;
}

/** The player's own star chart of one chapter, which follows every edit. */
export function StarChartPlayerFrame({ ref, projectRoot, onEvent, ...chart }: StarChartPlayerFrameProps) {
  const { snapshot, chapterIndex, activeNodeId, previewMode, isEditingLayout, orientation } = chart;
  const { t } = useLanguage();
  const frame = useRef<HTMLIFrameElement>(null);
  const link = useRef<ReturnType<typeof linkToPlayer<StarChartCommand>>>(null);
  const isStarted = useRef(false);
  const [work] = useState(() => new WorkSender());
  /** How often the page has asked for the work. It does so whenever it loads. */
  const [asked, setAsked] = useState(0);
  usePlayerChords(frame);
  useImperativeHandle(ref, () => ({ zoom: (type) => link.current?.post({ type }) }), []);

  // An effect event, so the link that is opened once still reaches the newest `onEvent`. A message
  // that names another session is dropped, while one without a session is let through.
  const receive = useEffectEvent((message: Record<string, unknown>) => {
    if (message.type === 'STARCHART_READY') {
      work.startAnew(message);
      // Cleared before the count goes up, so that the effect which follows sends INIT_STARCHART to
      // the new page.
      isStarted.current = false;
      // A count and not a flag: on a second load it goes from 1 to 2 and runs the effect again,
      // even if no prop has changed.
      setAsked((times) => times + 1);
    } else if (!message.sessionId || message.sessionId === link.current?.sessionId) onEvent(message as StarChartEvent);
  });
  useEffect(() => {
    link.current = linkToPlayer(frame.current!, {
      sessionPrefix: 'sc_session',
      version: STUDIO_BRIDGE_VERSION,
      onMessage: (message) => receive(message),
    });
    return link.current.close;
  }, []);

  useEffect(() => {
    if (!asked) return;
    const view = { chapterIndex, activeNodeId, previewMode, isEditingLayout, orientation };
    const props = { ...view, ...work.next(projectSnapshotForPlayback(snapshot, projectRoot)) };
    // Only the first message names the project folder. Updates leave it out, as a change of
    // project brings a new page.
    link.current?.post(
      isStarted.current
        ? { type: 'UPDATE_STARCHART_PROPS', ...props }
        : { type: 'INIT_STARCHART', ...props, ...(projectRoot && { projectRoot }) },
    );
    isStarted.current = true;
  }, [asked, work, snapshot, projectRoot, chapterIndex, activeNodeId, previewMode, isEditingLayout, orientation]);

  return (
    <>
      <iframe
        ref={frame}
        title="Vantoro StarChart Engine Viewport"
        src={resolveModulePlayerUrl('starchart')}
        allow="autoplay"
      />
      {!asked && <p role="status">{t('starchart.viewport.loading', '正在启动播放器星路图引擎...')}</p>}
    </>
  );
}
