// Rows and cards for the settings of all exports.
import clsx from 'clsx';
import { ArrowRight, Film, Lock, RefreshCw, Sparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import { findLocks } from '#core';
import type { PloqSnapshot } from '#schema';
import { Banner } from '#studio/components/Banner.tsx';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { firstNames, useLanguage } from '#studio/i18n/language.tsx';
import { WorkAssetPicker } from '#studio/layout/assets/WorkAssetPicker.tsx';
import {
  type PackagingSplash,
  SPLASH_SECONDS,
  type TranscodeFields,
  transcodeFieldsOf,
  transcodeSelectionOf,
} from '#studio/state/export/packagingConfig.ts';
import { BuildTranscodeHelp, BuildTranscodePicker } from './BuildTranscodePicker.tsx';

/**
 * Icon and help sit inside the heading, so they show only along with a `title`. A card without one
 * is a plain box around its children, as the desktop dialog uses for its download notice.
 */
interface CardProps {
  icon?: ReactNode;
  title?: string;
  help?: ReactNode;
  children: ReactNode;
}

export function Card({ icon, title, help, children }: CardProps) {
  return (
    <section className="packaging-card">
      {title && (
        <h3>
          {icon}
          {title}
          {help}
        </h3>
      )}
      {children}
    </section>
  );
}

interface FactProps {
  label: string;
  /**
   * Becomes a class on the value and not on the label: 'warn' gives `is-warn`. Without a tone no
   * such class is set.
   */
  tone?: 'ok' | 'warn' | 'err' | undefined;
  /** Uses the monospaced font, for a path or a file name. */
  code?: boolean;
  children: ReactNode;
}

export function Fact({ label, tone, code, children }: FactProps) {
  return (
    <div className="packaging-fact">
      <span>{label}</span>
      <div className={clsx(tone && `is-${tone}`, code && 'font-mono')}>{children}</div>
    </div>
  );
}

/** Names what the work has priced: an export that runs by itself sells nothing, so nobody can open it there. */
export function LockNote({ snapshot }: { snapshot: PloqSnapshot }) {
  const { t } = useLanguage();
  // Collects the labels of the locks into the one text that the banner puts in place of {names}.
  const names = firstNames(findLocks(snapshot).map(({ label }) => label));
  const text = t('runtimeExport.locked', '导出后无法付费解锁，观众打不开：{names}。可先改为免费', { names });
  // When there are no names, the empty value itself is returned and React renders nothing for it.
  // The banner thus appears only if something in the work is locked.
  return names && <Banner tone="err" icon={Lock} text={text} />;
}

/**
 * Leaves the target to the caller: it knows nothing of tabs and only reports the click.
 */
export function ToDetails({ hint, label, onClick }: { hint: string; label: string; onClick: () => void }) {
  return (
    <div className="packaging-hint">
      <p>{hint}</p>
      <StudioButton variant="ghost" size="compact" className="text-accent" onClick={onClick}>
        {label}
        <ArrowRight />
      </StudioButton>
    </div>
  );
}

/**
 * `section` may be a larger settings object, such as the whole desktop section. `onChange` gives
 * back the transcode fields alone, so the caller has to merge them and not replace the section.
 */
interface SectionPickerProps {
  section: TranscodeFields;
  onChange: (fields: TranscodeFields) => void;
}

/**
 * The config stores fields, while the picker works with a selection. The value is converted on the
 * way in and back on the way out, so a new transcode field has to be handled in both helpers;
 * otherwise it would be lost at the next change.
 */
export function SectionTranscodePicker({ section, onChange }: SectionPickerProps) {
  return (
    <BuildTranscodePicker
      value={transcodeSelectionOf(section)}
      onChange={(next) => onChange(transcodeFieldsOf(next))}
    />
  );
}

/**
 * `aside` is appended to the translated title as it stands, so the caller has to translate it and
 * bring its own brackets or space. The remaining props go to the picker unchanged.
 */
export function TranscodeCard({ aside = '', note, ...picker }: SectionPickerProps & { aside?: string; note?: string }) {
  const title = useLanguage().t('packaging.dialog.transcode_preset', '打包媒体优化与 GPU 压制规格') + aside;
  return (
    <Card icon={<Film />} title={title} help={<BuildTranscodeHelp />}>
      <SectionTranscodePicker {...picker} />
      {note && <p className="packaging-note">{note}</p>}
    </Card>
  );
}

interface AppNameRowProps {
  label: string;
  appName: string;
  workTitle: string;
  onChange: (appName: string) => void;
}

/**
 * The work's title serves as the placeholder while the name is empty, and as the value which the
 * sync button writes. A placeholder is not a value: `appName` stays empty until the user types or
 * syncs.
 */
export function AppNameRow({ label, appName, workTitle, onChange }: AppNameRowProps) {
  const { t } = useLanguage();
  // Trimmed, so a blank title counts as none and offers neither placeholder nor button. With the
  // title ' Rain ' and the name 'Rain' the two are equal and the button is hidden; the name
  // 'Rain!' brings it back, and a click sets 'Rain'.
  const title = workTitle.trim();
  return (
    <PropertyRow label={label}>
      <DebouncedTextField
        ariaLabel={label}
        value={appName}
        placeholder={title || t('packaging.app.name_placeholder', '应用显示名称')}
        onCommit={onChange}
      />
      {title && title !== appName && (
        <IconButton label={t('packaging.android.sync_title', '同步全案标题')} onClick={() => onChange(title)}>
          <RefreshCw />
        </IconButton>
      )}
    </PropertyRow>
  );
}

/**
 * Each control sends just its own field, so the handler must merge the change into the splash.
 */
interface SplashSectionProps {
  splash: PackagingSplash;
  onChange: (fields: Partial<PackagingSplash>) => void;
}

/**
 * The mode decides which rows follow: 'default' shows the duration, 'custom' the image and the
 * duration, 'none' only a note. A switch sends `mode` alone, so the chosen image and duration are
 * not cleared and can show again when the mode is set back.
 */
export function PackagingSplashSection({ splash, onChange }: SplashSectionProps) {
  const { t } = useLanguage();
  const modeLabel = t('packaging.splash.mode', '品牌模式');
  const durationLabel = t('packaging.splash.duration', '最短展示时长（秒）');
  const help = [
    t('packaging.splash.desc', '作品启动时先展示品牌动画，再进入游戏主页或开始画面。'),
    t('packaging.splash.duration_help', '最短展示时长到达后会自动淡出，不会阻塞资源加载。'),
  ].join('\n');
  // The limits of the duration come from `SPLASH_SECONDS` in the config module, so the field has
  // no range of its own to keep in step.
  return (
    <Card
      icon={<Sparkles />}
      title={t('packaging.splash.title', '启动画面')}
      help={<InspectorHelpPopover label={t('packaging.splash.help_label', '启动画面帮助')} text={help} />}
    >
      <PropertyRow label={modeLabel}>
        <RowSelect
          ariaLabel={modeLabel}
          menuMinWidth={240}
          value={splash.mode}
          options={(['default', 'custom', 'none'] as const).map((value) => ({
            value,
            label: t(`packaging.splash.mode_${value}`),
          }))}
          onChange={(mode) => onChange({ mode })}
        />
      </PropertyRow>
      {splash.mode === 'custom' && (
        <PropertyRow label={t('packaging.splash.image', '启动图片')}>
          <WorkAssetPicker
            kind="images"
            value={splash.customAssetId}
            emptyLabel={t('packaging.splash.pick_image', '— 选择启动画面图片 —')}
            onChange={(customAssetId) => onChange({ customAssetId })}
          />
        </PropertyRow>
      )}
      {splash.mode === 'none' ? (
        <p className="packaging-note">
          {t('packaging.splash.none_hint', '已关闭启动画面，作品会直接进入游戏主页或开始画面。')}
        </p>
      ) : (
        <PropertyRow label={durationLabel}>
          <DebouncedNumberField
            ariaLabel={durationLabel}
            value={splash.durationSeconds}
            min={SPLASH_SECONDS.min}
            max={SPLASH_SECONDS.max}
            step={0.1}
            onCommit={(durationSeconds) => onChange({ durationSeconds })}
          />
        </PropertyRow>
      )}
    </Card>
  );
}
