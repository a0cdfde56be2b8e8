/*
 * Edits the Android and splash parts of the packaging config. The form holds no draft of its own:
 * fields show the config they are given and send each change through the settings, which the
 * parent turns into the next config. Fields directly in the Android section go through edit, and
 * signing, one level deeper, has its own path. The base status at the end is asked for separately
 * and is no part of the config.
 */
import clsx from 'clsx';
import { Check, RefreshCw, Smartphone, TriangleAlert } from 'lucide-react';
import type { PloqSnapshot } from '#schema';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { DebouncedNumberField, DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { WorkAssetPicker } from '#studio/layout/assets/WorkAssetPicker.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import {
  type AndroidSection,
  type AndroidSigning,
  PACKAGE_NAME_REGEX,
  type PackagingConfig,
} from '#studio/state/export/packagingConfig.ts';
import { BuildTranscodeHelp } from '../BuildTranscodePicker.tsx';
import { AppNameRow, Card, PackagingSplashSection, SectionTranscodePicker } from '../sections.tsx';
import type { PackagingSettings } from '../usePackagingConfig.ts';
import { PackagingSigningSection } from './PackagingSigningSection.tsx';

/** The highest version code that app stores accept. */
const MAX_VERSION_CODE = 2_100_000_000;

interface AndroidFormProps {
  projectRoot: string;
  /**
   * Only read here: the title goes to the app name row, and the orientation to the label of the
   * automatic choice.
   */
  meta: PloqSnapshot['main']['meta'];
  config: PackagingConfig;
  settings: PackagingSettings;
}

export function PackagingAndroidForm({ projectRoot, meta, config, settings }: AndroidFormProps) {
  const { t } = useLanguage();
  // These lookups pass no default text, unlike the longer calls to t, so the wording has to come
  // from the language tables.
  const text = (key: string) => t(`packaging.android.${key}`);
  const { android } = config;
  // Passes on just the fields that changed, so a control need not know the rest of the section.
  const edit = (fields: Partial<AndroidSection>) => settings.patch('android', fields);
  // Signing is an object inside the section, so a partial edit has to be merged into it by hand,
  // or it would replace the whole object. With { mode: 'debug' } the other signing fields stay as
  // they were. The merge starts from the config that change hands in, not from the one of this
  // render, which may be older.
  const editSigning = (fields: Partial<AndroidSigning>) =>
    settings.change(({ android: latest }) => ({ android: { ...latest, signing: { ...latest.signing, ...fields } } }));
  // Tests the committed name, so the error follows a commit and not each key press. An invalid
  // name is still stored and shown with its error; the dialog refuses to start with it. Spaces at
  // the ends are trimmed on commit, so ' com.demo.app ' is stored as 'com.demo.app'.
  const isNameValid = PACKAGE_NAME_REGEX.test(android.packageName);
  // The automatic choice names the orientation it stands for now, but what gets stored is 'auto'
  // and not that result. A work whose orientation is anything but 'landscape' is labelled as
  // portrait.
  const orientations = [
    {
      value: 'auto',
      label: t('packaging.android.orientation_follow', '自动跟随 ({orientation})', {
        orientation:
          meta.screenOrientation === 'landscape' ? t('common.landscape', '横屏') : t('common.portrait', '竖屏'),
      }),
    },
    { value: 'portrait', label: text('orient_portrait') },
    { value: 'landscape', label: text('orient_landscape') },
  ];
  // The version code has to be a whole number, so a fraction is cut off and not rounded: 12.7 is
  // stored as 12. With the minimum of 1, cutting can't bring it down to 0. The version name is
  // free text and is stored as typed.
  return (
    <>
      <Card icon={<Smartphone />} title={text('section_app_info')}>
        <AppNameRow
          label={text('app_name')}
          appName={android.appName}
          workTitle={meta.title}
          onChange={(appName) => edit({ appName })}
        />
        <PropertyRow label={text('app_icon')}>
          <WorkAssetPicker
            kind="images"
            value={android.appIconAssetId}
            emptyLabel={text('no_icon')}
            onChange={(appIconAssetId) => edit({ appIconAssetId })}
          />
        </PropertyRow>
        <PropertyRow label={text('package_name')} error={isNameValid ? undefined : text('invalid_pkg_format')}>
          <DebouncedTextField
            ariaLabel={text('package_name')}
            className={clsx('font-mono', !isNameValid && 'border-err')}
            placeholder="com.vantoro.game.project"
            value={android.packageName}
            onCommit={(name) => edit({ packageName: name.trim() })}
          />
        </PropertyRow>
        <PropertyRow label={text('version')}>
          <DebouncedTextField
            title={t('packaging.android.version_name_label', '版本名 VersionName')}
            placeholder="1.0.0"
            value={android.versionName}
            onCommit={(versionName) => edit({ versionName })}
          />
          <span className="text-muted">/</span>
          <DebouncedNumberField
            title={t('packaging.android.version_code_label', '版本代号 VersionCode (纯整数)')}
            placeholder="1"
            min={1}
            max={MAX_VERSION_CODE}
            value={android.versionCode}
            onCommit={(code) => edit({ versionCode: Math.trunc(code) })}
          />
          <InspectorHelpPopover
            label={t('packaging.app.version_help_label', '版本信息帮助')}
            text={t(
              'packaging.app.version_help',
              '版本名展示给用户，如 1.0.0。版本代号是 Android 系统的内部构建号（整数），每次发布新版本必须递增；用户看不到它。',
            )}
          />
        </PropertyRow>
        <PropertyRow label={text('orientation')}>
          <RowSelect
            ariaLabel={text('orientation')}
            options={orientations}
            value={android.screenOrientation}
            onChange={(screenOrientation) => edit({ screenOrientation })}
          />
        </PropertyRow>
        <PropertyRow label={text('fullscreen')}>
          <Checkbox checked={android.fullscreen} onChange={(fullscreen) => edit({ fullscreen })}>
            {text('hide_system_bars')}
          </Checkbox>
        </PropertyRow>
      </Card>
      <Card title={text('transcode_preset')} help={<BuildTranscodeHelp />}>
        <SectionTranscodePicker section={android} onChange={edit} />
      </Card>
      <PackagingSplashSection splash={config.splash} onChange={(fields) => settings.patch('splash', fields)} />
      <UnityComponent appearance="card" title={text('section_signing')}>
        <PackagingSigningSection projectRoot={projectRoot} android={android} onChange={editSigning} />
      </UnityComponent>
      <UnityComponent appearance="card" title={text('section_base')}>
        <PackagingBaseTemplateSection />
      </UnityComponent>
    </>
  );
}

/**
 * Stands outside the component so that useAnswer gets the same function on every render. It names
 * no variant, so the answer does not depend on the one chosen in the overview.
 */
const askForBase = () => getProjectBridge().getAndroidBaseStatus();

function PackagingBaseTemplateSection() {
  const { t } = useLanguage();
  // With neither a status nor an error, the answer is still pending. The refresh button is then
  // disabled and spins, and an error enables it again for another try.
  const { value: status, error, askAgain } = useAnswer(askForBase);
  // Converts bytes to units of 2 ** 20 with one decimal: 52,428,800 bytes give '50.0'. An absent
  // base, or one so small that it rounds to '0.0', shows no size.
  const size = (status?.available ? status.sizeBytes / 2 ** 20 : 0).toFixed(1);
  // A pending check and a failed one look like an absent base here, since only an available status
  // gives the green hint.
  return (
    <div className={clsx('packaging-hint', status?.available ? 'is-ok' : 'is-warn')}>
      {status?.available ? <Check /> : <TriangleAlert />}
      <p>
        {status?.available
          ? t('packaging.base.ready', '打包运行环境已就绪') + (size === '0.0' ? '' : ` (${size} MB)`)
          : t('packaging.base.missing', '运行环境准备中')}
      </p>
      <IconButton label={t('common.refresh_status', '刷新状态')} disabled={!status && !error} onClick={askAgain}>
        <RefreshCw className={clsx(!status && !error && 'animate-spin')} />
      </IconButton>
    </div>
  );
}
