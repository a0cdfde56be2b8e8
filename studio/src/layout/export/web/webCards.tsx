/*
 * Renders the contents of the website export dialog: a summary with the choice of target, the
 * detailed settings, and the card that describes a finished build. The choices belong to the
 * parent; the first two sections read them and hand back only the fields that change, which the
 * parent merges. Nothing here starts an export. The calls to the desktop bridge only probe the
 * hardware and ask for a folder.
 */
import { Folder, Settings } from 'lucide-react';
import type { PloqSnapshot } from '#schema';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { notify } from '#studio/components/notice.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';
import { isMac } from '#studio/components/windowControls.ts';
import { type TextValues, useLanguage } from '#studio/i18n/language.tsx';
import { translateReport } from '#studio/i18n/reports.ts';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import type { BuildDistResult } from '#studio/state/export/buildDist.ts';
import type { BuildTarget } from '#studio/state/export/extensionRelease.ts';
import type { PackagingSplash } from '#studio/state/export/packagingConfig.ts';
import { buildTranscodePreset, type BuildTranscodeSelection } from '#studio/state/export/recipes.ts';
import { normalizeNativePath } from '#studio/state/files/projectPaths.ts';
import { BuildTranscodeHelp, BuildTranscodePicker } from '../BuildTranscodePicker.tsx';
import { ExtensionLoadingNote } from '../ExtensionLoadingNote.tsx';
import { Card, Fact, LockNote, ToDetails } from '../sections.tsx';

/**
 * Held by the dialog while it is open and read when an export starts. The transcode selection is
 * also saved for the project at each start, whereas the target and the directory begin from their
 * defaults in each new dialog.
 */
export interface WebChoices {
  target: BuildTarget;
  transcode: BuildTranscodeSelection;
  /** Empty for the project's own "build" folder. */
  directory: string;
}

interface ChoicesProps {
  choices: WebChoices;
  /**
   * Takes only the changed fields, so a section needn't pass on values that it doesn't edit.
   */
  onChange: (fields: Partial<WebChoices>) => void;
}

/**
 * Defined outside the component so that useAnswer gets the same function at each render. The
 * bridge is looked up when the probe is called, not when the module loads.
 */
const probeHardware = () => getProjectBridge().probeHardware();

/**
 * The splash is only displayed by the overview. It belongs to the packaging settings, not to the
 * web choices, and is edited on the other tab.
 */
interface OverviewProps extends ChoicesProps {
  snapshot: PloqSnapshot;
  splash: PackagingSplash;
  onEdit: () => void;
}

export function WebExportOverview({ snapshot, choices, splash, onChange, onEdit }: OverviewProps) {
  const { t } = useLanguage();
  // Has no value until the probe answers, and the encoder row says so in the meantime. The rest of
  // the overview doesn't wait for it.
  const hardware = useAnswer(probeHardware).value;
  const { target, transcode, directory } = choices;
  // The custom values count only when the preset is 'custom'. The quality is then the bitrate, or
  // the CQ value if the bitrate is blank: a bitrate of spaces with a cq of 23 reads "CQ 23".
  const { preset, custom } = transcode;
  // Part of two translation keys: 'platform-web' leads to runtimeExport.platformHelp and
  // runtimeExport.platformNotice, the other target to the standalone pair. Whoever changes these
  // words must rename the keys as well.
  const use = target === 'platform-web' ? 'platform' : 'standalone';
  const targetLabel = t('runtimeExport.targetLabel', '导出目标');
  // Looked up by splash.mode, so a new mode needs an entry here. Only the modes that show
  // something add their duration: 3 seconds read "3s".
  const splashes = {
    none: t('packaging.splash.summary_none', '无启动画面'),
    custom: `${t('packaging.splash.summary_custom', '自定义 Logo')} · ${splash.durationSeconds}s`,
    default: `${t('packaging.splash.summary_default', '官方品牌动画')} · ${splash.durationSeconds}s`,
  };
  const help = (
    <InspectorHelpPopover
      label={t('runtimeExport.targetHelpLabel', '导出目标帮助')}
      text={t(`runtimeExport.${use}Help`)}
    />
  );
  // The lock note appears for the standalone website only. The extension notice next to the
  // details button needs at least one runtime extension; a missing list counts as an empty one.
  return (
    <>
      <Card title={targetLabel} help={help}>
        <div className="flex" data-hint-anchor="runtime-export-target">
          <RowSelect<BuildTarget>
            ariaLabel={targetLabel}
            value={target}
            options={[
              { value: 'standalone-web', label: t('runtimeExport.standalone', '独立运行网页（自托管 / 本地启动）') },
              { value: 'platform-web', label: t('runtimeExport.platform', '上传平台 Web（不执行普通扩展）') },
            ]}
            onChange={(next) => onChange({ target: next })}
          />
        </div>
      </Card>
      {target === 'standalone-web' && <LockNote snapshot={snapshot} />}
      <ExtensionLoadingNote snapshot={snapshot} target={target} />
      <Card>
        <Fact label={t('webExport.format', '导出格式')}>
          {t('webExport.format_web', 'Web 网页发布包（build/dist）')}
        </Fact>
        <Fact label={t('webExport.transcode', '转码档位')}>
          {preset === 'custom'
            ? t('webExport.custom_preset', '自定义 · {resolution} · {quality}', {
                resolution: custom.resolution,
                quality: custom.bitrate.trim() || `CQ ${custom.cq}`,
              })
            : t(`packaging.transcode.${preset}`, buildTranscodePreset(preset).label)}
        </Fact>
        <Fact label={t('webExport.directory', '导出目录')} code={Boolean(directory)}>
          {directory || t('webExport.directory_default', '当前工程 build/ 目录')}
        </Fact>
        <Fact label={t('packaging.splash.title', '启动画面')}>{splashes[splash.mode]}</Fact>
        <Fact label={t('webExport.encoder', '转码引擎')}>
          {!hardware
            ? t('webExport.encoder_probing', '检测中')
            : hardware.hasGpuAcceleration
              ? translateReport(hardware.gpuDescription)
              : t('webExport.encoder_cpu', 'CPU 软件编码')}
        </Fact>
      </Card>
      <ToDetails
        hint={snapshot.runtimeExtensions?.length ? t(`runtimeExport.${use}Notice`) : ''}
        label={t('webExport.editConfig', '调整详细参数')}
        onClick={onEdit}
      />
    </>
  );
}

export function ExportSetupSection({ projectRoot, choices, onChange }: ChoicesProps & { projectRoot: string }) {
  const { t } = useLanguage();
  const title = t('exportSetup.directoryTitle', '导出保存目录');
  // The picker is given the current folder, or the project's when the field is empty. An empty
  // answer leaves the choice as it was, and a rejected request becomes a notice.
  const pick = () =>
    getProjectBridge()
      .pickExportDirectory(choices.directory || projectRoot)
      .then(
        (folder) => folder && onChange({ directory: normalizeNativePath(folder) }),
        (error: Error) => notify('error', error),
      );
  const help = (
    <InspectorHelpPopover
      label={t('exportSetup.directoryHelpLabel', '导出保存目录帮助')}
      text={t(
        'exportSetup.directoryHelp',
        '作品总包 (.zip) 与网页文件将导出至此目录，可自选保存至桌面、下载或指定文件夹。默认保存至当前工程 build/ 目录。',
      )}
    />
  );
  // Typed text is stored exactly as entered, and only a picked folder is normalized here. The
  // field may be emptied, which stands for the project's build folder, as the placeholder says.
  return (
    <>
      <Card
        icon={<Settings />}
        title={t('webExport.quality_title', '转码质量与码率预设')}
        help={<BuildTranscodeHelp />}
      >
        <BuildTranscodePicker value={choices.transcode} onChange={(transcode) => onChange({ transcode })} />
      </Card>
      <Card icon={<Folder />} title={title} help={help}>
        <div className="flex gap-2">
          <input
            className="studio-input font-mono"
            aria-label={title}
            title={choices.directory}
            placeholder={t('webExport.directory_placeholder', '默认保存至当前工程 build/ 目录')}
            value={choices.directory}
            onChange={(event) => onChange({ directory: event.target.value })}
          />
          <StudioButton onClick={pick}>{t('webExport.change_directory', '更改…')}</StudioButton>
        </div>
      </Card>
    </>
  );
}

export function WebsiteResult({ result, target }: { result: BuildDistResult; target: BuildTarget }) {
  const { t } = useLanguage();
  // Adds the prefix, so text('result_use') looks up webExport.result_use. A search for the full
  // key won't find its use here.
  const text = (key: string, values?: TextValues) => t(`webExport.${key}`, '', values);
  const fallbacks = result.hardwareFallbacks.length;
  // There are no launchers for Linux.
  const runsHere = !/Linux/.test(navigator.userAgent);
  // On a Mac both launchers are named, joined by the translated use_or text. Elsewhere the list
  // has one entry, and the joining text doesn't appear.
  const programs = [...(isMac() ? ['start-web.sh (Mac)'] : []), 'start-web.bat (Win)'];
  // For the platform target the last row warns that ordinary extension code was left out. For a
  // standalone site it has two lines: one on starting the site, worded by whether this computer
  // has a launcher, and one from use_online.
  return (
    <Card>
      <Fact label={text('result_archive')} tone="ok" code>
        {normalizeNativePath(result.zipPath)}
      </Fact>
      <Fact label={text('result_folder')} code>
        {result.targetDir}
      </Fact>
      <Fact label={text('result_media')}>
        {text('result_count', { count: result.assetCount })}
        {fallbacks > 0 && <span className="text-warn">{text('result_fallbacks', { count: fallbacks })}</span>}
      </Fact>
      <Fact label={text('result_use')} tone={target === 'platform-web' ? 'warn' : 'ok'}>
        {target === 'platform-web'
          ? t(
              'runtimeExport.platformDone',
              '平台上传包已生成：普通扩展代码已排除，依赖它们的剧情可能无法游玩；请在目标平台验证。',
            )
          : `${text(runsHere ? 'use_local' : 'use_elsewhere', { programs: programs.join(text('use_or')) })}\n${text('use_online')}`}
      </Fact>
    </Card>
  );
}
