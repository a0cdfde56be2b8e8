import { Code, Eye, Grid3x3, Moon, Sparkles, Sun } from 'lucide-react';
import { lazy, type ReactNode, Suspense, useRef, useState } from 'react';
import { SegmentedControl } from '#studio/components/inputs/index.ts';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { getFileExtension } from '#studio/state/files/assetKinds.ts';
import { saveUnwrittenTexts } from '#studio/state/saving/TextFileDraft.ts';
import { usePlayKey } from '../usePlayKey.ts';
import { type ProjectFileProps, ViewerBar, ViewerFailure, ViewerLoading } from '../viewerParts.tsx';
import { formatFrameCount } from './readouts.ts';
import { TransportBar } from './TransportBar.tsx';
import { type PlaySettings, useTransport } from './useTransport.ts';

const CodeEditorPanel = lazy(async () => ({ default: (await import('../code/CodeEditorPanel.tsx')).CodeEditorPanel }));

const FORMAT_BADGES: Record<string, string> = { pag: 'Tencent PAG', lottie: 'dotLottie (ZIP)', json: 'Lottie JSON' };

const BACKGROUNDS = [
  { look: 'is-checkerboard', label: '透明棋盘格背景', icon: <Grid3x3 /> },
  { look: 'bg-black', label: '深色暗黑背景', icon: <Moon /> },
  { look: 'bg-white', label: '浅色纯白背景', icon: <Sun /> },
];

const VIEWS_FROM_PLAYER = [
  { value: 'player', label: '动效', description: '动效预览', icon: <Eye /> },
  { value: 'code', label: '源码', description: '查看/编辑 JSON 代码', icon: <Code /> },
];
const VIEWS_FROM_CODE = [
  { value: 'player', label: '动效预览', description: '切换到动效预览', icon: <Eye /> },
  { value: 'code', label: 'JSON 源码', description: '代码编辑', icon: <Code /> },
];

/** Plays a Lottie or PAG file; the JSON of one in the project can be edited too. Made anew for each file. */
export function AnimationPreview({ url, isRemote, ...file }: ProjectFileProps & { url: string; isRemote: boolean }) {
  const { relativePath } = file;
  const extension = getFileExtension(relativePath);
  const [viewMode, setViewMode] = useState('player');
  const [background, setBackground] = useState(BACKGROUNDS[0]!.look);
  const [settings, setSettings] = useState<PlaySettings>({ isLoop: true, speed: 1 });

  if (viewMode === 'code') {
    // The player is to read what was typed. The editor tells of a failed write itself.
    const leaveCode = (mode: string) =>
      void saveUnwrittenTexts()
        .catch(() => undefined)
        .then(() => setViewMode(mode));
    return (
      <div className="viewer">
        <ViewerBar icon={<Sparkles />} relativePath={relativePath} badge={FORMAT_BADGES[extension]}>
          <SegmentedControl options={VIEWS_FROM_CODE} value={viewMode} onChange={leaveCode} />
        </ViewerBar>
        <Suspense fallback={<ViewerLoading>正在加载代码编辑器...</ViewerLoading>}>
          <CodeEditorPanel {...file} />
        </Suspense>
      </div>
    );
  }
  return (
    <Player {...{ url, relativePath, extension, background, settings }} onSettingsChange={setSettings}>
      <div role="group" title="切换动效背景" className="flex gap-0.5">
        {BACKGROUNDS.map(({ look, label, icon }) => (
          <IconButton key={look} label={label} aria-pressed={look === background} onClick={() => setBackground(look)}>
            {icon}
          </IconButton>
        ))}
      </div>
      {extension === 'json' && !isRemote && (
        <SegmentedControl options={VIEWS_FROM_PLAYER} value={viewMode} onChange={setViewMode} />
      )}
    </Player>
  );
}

interface PlayerProps {
  url: string;
  relativePath: string;
  extension: string;
  background: string;
  settings: PlaySettings;
  onSettingsChange: (settings: PlaySettings) => void;
  /** The buttons of the bar. */
  children: ReactNode;
}

function Player({ url, relativePath, extension, background, settings, onSettingsChange, children }: PlayerProps) {
  const holder = useRef<HTMLDivElement>(null);
  const transport = useTransport(url, extension === 'pag', holder, settings);
  const { isLoading, loadError, duration, totalFrames, togglePlay } = transport;
  usePlayKey(togglePlay);
  const fps = duration > 0 ? Math.round(totalFrames / duration) : 30;
  const facts = `${formatFrameCount(totalFrames)} 帧 · ${duration.toFixed(2)}s · ${fps} FPS`;
  return (
    <div className="viewer">
      <ViewerBar
        icon={<Sparkles />}
        relativePath={relativePath}
        badge={FORMAT_BADGES[extension]}
        facts={totalFrames > 0 && <span className="text-xs text-muted">{facts}</span>}
      >
        {children}
      </ViewerBar>
      <div className={`relative flex min-h-0 flex-1 ${loadError ? '' : background}`} onClick={togglePlay}>
        {isLoading && <ViewerLoading>加载动效中...</ViewerLoading>}
        {loadError && <ViewerFailure title="动效解析失败" detail={loadError} />}
        <div ref={holder} className="absolute inset-4" hidden={loadError !== ''} />
      </div>
      <TransportBar transport={transport} settings={settings} onChange={onSettingsChange} />
    </div>
  );
}
