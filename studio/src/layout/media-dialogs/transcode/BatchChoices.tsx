import type { ReactNode } from 'react';
import { RowSelect, SegmentedControl } from '#studio/components/inputs/index.ts';
import type { BuildPresetId } from '#studio/state/export/recipes.ts';
import { type BatchChoice, batchKindOf } from './batchItems.ts';

const PRESET_TABS: { value: BuildPresetId; label: string; badge?: string; metrics?: string; text?: ReactNode }[] = [
  {
    value: 'linear_drama',
    label: '微短剧 (推荐)',
    badge: '常规视频 / 微短剧首选',
    metrics: '1080p · ~2.2 Mbps · GOP 4s（按真实 fps） · faststart · AAC',
    text: (
      <>
        {'专为微短剧和常规长视频压制打造。采用常规 4 秒关键帧对齐与场景变化自适应，取消互动分支高密关键帧开销，'}
        <b>体积可直接瘦身 50%~75%</b>
        {'，同时保证 1080p 高清画质与边下边播秒开。'}
      </>
    ),
  },
  {
    value: 'standard_web',
    label: '互动影游',
    badge: '互动抉择秒开标准',
    metrics: '1080p · CQ 23 · GOP 1s（按真实 fps） · WebP 80% · AAC',
    text: (
      <>
        {'专为互动影游主干与分支跳转设计。每秒强制插入标准 I 关键帧，保障玩家在做出选项、时光折返和星路图跳转时 '}
        <b>{'<100ms 瞬间切流、无黑屏卡顿'}</b>。
      </>
    ),
  },
  {
    value: 'mobile_light',
    label: '极速轻量',
    badge: '弱网与小屏极速',
    metrics: '720p · CQ 28 · WebP 80% · AAC 128k',
    text: '将视频缩放至 720p 并降低码率，图片转换为轻量 WebP，适用于移动端 H5 流量敏感场景或微信小程序内快速起播。',
  },
  {
    value: 'cinema_hq',
    label: '原画保真',
    badge: '大屏与展览细节',
    metrics: '2K · CQ 19 · WebP 80% · AAC 128k',
    text: '保持原片尺寸（最高支持 4K），采用高码率压制并保留最大动态范围，适合大屏展览、高端 PC 端离线演示使用。',
  },
  { value: 'custom', label: '高级自定义' },
];

const RESOLUTIONS = [
  { value: '1080p', label: '1080p (1920x1080)' },
  { value: '720p', label: '720p (1280x720)' },
  { value: '2k', label: '2K (2560x1440)' },
  { value: 'original', label: '原始分辨率 (不缩放)' },
];

const BITRATE_PRESETS = [1500, 2500, 3500, 5000, 8000].map((rate) => {
  const label = (rate / 1000).toFixed(1);
  return { value: `${rate}k`, label, description: `${label} Mbps` };
});

const KIND_LABELS = { video: '视频', image: '图片', audio: '音频' };

interface ChoiceProps {
  choice: BatchChoice;
  onChange: (patch: Partial<BatchChoice>) => void;
}

/** How the picked files are to be converted, and where the results go. */
export function BatchChoices({ paths, choice, onChange }: ChoiceProps & { paths: readonly string[] }) {
  const tab = PRESET_TABS.find(({ value }) => value === choice.preset);
  const outputMode = (mode: BatchChoice['outputMode']) => (
    <input
      type="radio"
      name="output-mode"
      checked={choice.outputMode === mode}
      onChange={() => onChange({ outputMode: mode })}
    />
  );
  return (
    <>
      <p className="media-dialog-box flex gap-3">
        <span className="text-muted">已选待转素材：</span>
        {Object.entries(KIND_LABELS).map(([kind, label]) => (
          <span key={kind}>{`${label} ${paths.filter((path) => batchKindOf(path) === kind).length} 项`}</span>
        ))}
      </p>
      <fieldset>
        <legend>转码预设模式</legend>
        <SegmentedControl options={PRESET_TABS} value={choice.preset} onChange={(preset) => onChange({ preset })} />
        {tab && (
          <div className="media-dialog-box flex min-h-21 flex-col justify-center gap-1.5">
            {tab.value === 'custom' ? (
              <CustomFields choice={choice} onChange={onChange} />
            ) : (
              <>
                <p className="flex items-center gap-2 text-xs text-muted">
                  <span className="studio-badge is-accent">{tab.badge}</span>
                  {tab.metrics}
                </p>
                <p>{tab.text}</p>
              </>
            )}
          </div>
        )}
      </fieldset>
      <fieldset>
        <legend>输出落盘方式</legend>
        <label>
          {outputMode('sibling_copy')}
          <span>
            在原文件同级生成优化副本（例如 <code>sea.optimized.mp4</code>）
          </span>
        </label>
        <label>
          {outputMode('target_dir')}
          输出到工程内指定文件夹（发布副本；转码产物缓存跨导出/打包复用）
        </label>
        {choice.outputMode === 'target_dir' && (
          <input
            className="studio-input"
            aria-label="输出文件夹"
            placeholder="例如 build/transcoded"
            spellCheck={false}
            value={choice.targetDir}
            onChange={(event) => onChange({ targetDir: event.target.value })}
          />
        )}
      </fieldset>
    </>
  );
}

function CustomFields({ choice: { custom }, onChange }: ChoiceProps) {
  return (
    <div className="grid grid-cols-[auto_1fr_112px] items-center gap-2">
      <span className="text-muted">目标分辨率上限</span>
      <RowSelect
        className="col-span-2"
        ariaLabel="目标分辨率上限"
        options={RESOLUTIONS}
        value={custom.resolution}
        placeholder={custom.resolution.toUpperCase()}
        onChange={(resolution) => onChange({ custom: { ...custom, resolution } })}
      />
      <span className="text-muted">视频目标码率</span>
      <SegmentedControl
        options={BITRATE_PRESETS}
        value={custom.bitrate}
        onChange={(bitrate) => onChange({ custom: { ...custom, bitrate } })}
      />
      <input
        className="studio-input"
        aria-label="视频目标码率"
        placeholder="例如 2500k"
        value={custom.bitrate}
        onChange={(event) => onChange({ custom: { ...custom, bitrate: event.target.value } })}
      />
    </div>
  );
}
