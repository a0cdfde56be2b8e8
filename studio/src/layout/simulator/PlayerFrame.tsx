/*
 * Shows the player's page in an iframe and ties one StorySession to the life of the component.
 * Mounting opens the session and connects its bridge to the iframe, later changes of the props go
 * to the session's update, and unmounting disposes of it. A new session therefore needs a new
 * mount, which the parent forces with a changed key.
 */
import clsx from 'clsx';
import { LoaderCircle } from 'lucide-react';
import { memo, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { registerSimulatorPlayerControl } from '#studio/core-api/simulatorControls.ts';
import { usePlayerChords } from './playerChords.ts';
import { resolveModulePlayerUrl } from './playerPages.ts';
import { StorySession, type StorySessionInput } from './StorySession.ts';

interface PlayerFrameProps extends StorySessionInput {
  /** Whether the page is turned by 90 degrees, as on phones and tablets that are held across the work's orientation. */
  isTurned: boolean;
}

/** The player's page, on which the work plays. */
export const SimulatorPlayerFrame = memo(function SimulatorPlayerFrame({
  snapshot,
  projectRoot,
  debugProgressBar,
  autoTour,
  selectedMicrophoneId,
  isTurned,
}: PlayerFrameProps) {
  const { t } = useLanguage();
  const frame = useRef<HTMLIFrameElement>(null);
  const session = useRef<StorySession>(null);
  // Only ever turns true; a remount starts again with the loading notice.
  const [isReady, setIsReady] = useState(false);
  usePlayerChords(frame);

  // An effect event reads the current props without making them dependencies, so an edit doesn't
  // open a second session.
  const open = useEffectEvent(() => {
    const input = { snapshot, projectRoot, debugProgressBar, autoTour, selectedMicrophoneId };
    return new StorySession(input, () => setIsReady(true));
  });
  useEffect(() => {
    const opened = open();
    session.current = opened;
    opened.bridge.attach(frame.current);
    const unregister = registerSimulatorPlayerControl({ bridge: opened.bridge, isReady: opened.isReady });
    // The control is withdrawn first, so that nobody can reach a bridge that has been destroyed.
    return () => {
      unregister();
      opened.dispose();
    };
  }, []);
  // Effects run in their order, so the session exists by now. The first run passes the values it
  // was opened with, and update finds no difference.
  useEffect(() => {
    session.current?.update({ snapshot, projectRoot, debugProgressBar, autoTour, selectedMicrophoneId });
  }, [snapshot, projectRoot, debugProgressBar, autoTour, selectedMicrophoneId]);

  return (
    <div className={clsx('sim-player', isTurned && 'is-turned')}>
      <iframe
        ref={frame}
        title={t('viewport.tab.play', '试玩')}
        src={resolveModulePlayerUrl('simulator')}
        allow="autoplay; fullscreen; microphone"
      />
      {!isReady && (
        <div className="sim-player-loading" role="status">
          <LoaderCircle size={24} className="animate-spin" />
          <strong>{t('simulator.screen.loading', '正在装载播放引擎...')}</strong>
          <span>{t('simulator.screen.loading_detail', '正在初始化 WebAssembly 动效渲染核与脚本资产')}</span>
        </div>
      )}
    </div>
  );
});
