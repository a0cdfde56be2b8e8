/*
 * Edits the desktop packaging settings: name, version and icon for both platforms, installer and
 * code signing for Windows only. The form shows `desktop` and sends changes through `onChange`,
 * without a copy of its own. Most changes carry a single field, but the certificate's path and
 * password travel together as one `signing` object. The signing card adds local state just for its
 * actions: whether a certificate is being generated and how the last action ended.
 */
import { AppWindow, FolderOpen, ShieldCheck, X } from 'lucide-react';
import { useState } from 'react';
import { Banner } from '#studio/components/Banner.tsx';
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { InspectorHelpPopover } from '#studio/components/inspector/InspectorHelpPopover.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { type TextValues, useLanguage } from '#studio/i18n/language.tsx';
import { WorkAssetPicker } from '#studio/layout/assets/WorkAssetPicker.tsx';
import { type DesktopPlatform, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import type { DesktopSection } from '#studio/state/export/packagingConfig.ts';
import { AppNameRow, Card } from '../sections.tsx';

/**
 * `signing` is one field of the partial section, so whoever sends it must fill in both the path
 * and the password. Sending the password alone would drop the path.
 */
interface DesktopFormProps {
  projectRoot: string;
  workTitle: string;
  desktop: DesktopSection;
  platform: DesktopPlatform;
  onChange: (fields: Partial<DesktopSection>) => void;
}

export function DesktopPackageForm(props: DesktopFormProps) {
  const { t } = useLanguage();
  // Passes no fallback text, so these labels depend on the language tables having each key.
  const text = (key: string) => t(`packaging.desktop.${key}`);
  const { workTitle, desktop, platform, onChange } = props;
  return (
    <>
      <Card
        icon={<AppWindow />}
        title={text('app_section')}
        help={<InspectorHelpPopover label={text('app_help_label')} text={text('app_help')} />}
      >
        <AppNameRow
          label={text('app_name')}
          appName={desktop.appName}
          workTitle={workTitle}
          onChange={(appName) => onChange({ appName })}
        />
        <PropertyRow label={text('version')} tooltip={text('version_hint')}>
          <DebouncedTextField
            ariaLabel={text('version')}
            title={text('version_field_hint')}
            placeholder="1.0.0"
            value={desktop.versionName}
            onCommit={(versionName) => onChange({ versionName })}
          />
        </PropertyRow>
        <PropertyRow label={text('icon')} tooltip={text('icon_hint')}>
          <WorkAssetPicker
            kind="images"
            value={desktop.appIconAssetId}
            emptyLabel={text('no_icon')}
            onChange={(appIconAssetId) => onChange({ appIconAssetId })}
          />
        </PropertyRow>
        {platform === 'win32' && (
          <PropertyRow label={text('installer')} tooltip={text('installer_hint')}>
            <Checkbox checked={desktop.makeInstaller} onChange={(makeInstaller) => onChange({ makeInstaller })}>
              {text('make_installer')}
            </Checkbox>
          </PropertyRow>
        )}
      </Card>
      {platform === 'win32' && <CodeSigning {...props} />}
    </>
  );
}

/**
 * Picking, generating and clearing a certificate go through `take`, which also replaces the
 * message below the fields. Typing a password calls `onChange` directly and leaves that message as
 * it is.
 */
function CodeSigning({ projectRoot, workTitle, desktop, onChange }: DesktopFormProps) {
  const { t } = useLanguage();
  const text = (key: string, values?: TextValues) => t(`packaging.certificate.${key}`, '', values);
  const [isGenerating, setGenerating] = useState(false);
  // Each setter replaces the whole object, so info and error don't show together: a success
  // removes the last error, and an error removes the last info.
  const [outcome, setOutcome] = useState<{ info?: string; error?: string }>({});
  const { certificatePath, password } = desktop.signing;
  const report = (error: unknown) => setOutcome({ error: errorText(error) });
  // Clearing the certificate passes no `info`, which makes the outcome empty and removes an
  // earlier note or error.
  const take = (signing: DesktopSection['signing'], info?: string) => {
    onChange({ signing });
    setOutcome({ info });
  };

  // A dismissed picker gives no path, and then settings and message stay as they are. The current
  // password is kept for the new file, so picking the same certificate from another place doesn't
  // ask for it again. `report` receives failures of the picker itself.
  const pick = () =>
    getProjectBridge()
      .pickSingleFile({ title: text('pick_title'), extensions: ['pfx', 'p12'] })
      .then((path) => path && take({ certificatePath: path, password }), report);

  // The certificate is named after the first of these that isn't empty: app name, work title,
  // fixed name. Without an app name and with the title 'Rain', it is made for 'Rain'.
  async function generate() {
    setGenerating(true);
    await getProjectBridge()
      .generateWindowsSigningCertificate(projectRoot, desktop.appName || workTitle || 'Vantoro Game', desktop.bundleId)
      .then(({ path, subject, notAfter }) => {
        // Path and password are replaced together, so the password typed for the previous file
        // isn't carried over to the generated one.
        take({ certificatePath: path, password: '' }, text('made', { subject, notAfter }));
      }, report);
    // Also reached after a failure, because `report` as the second handler settles the chain.
    // Without it, the await would throw and the button would keep its loading state.
    setGenerating(false);
  }

  // The path field is read-only, so a path comes only from the picker or the generator. The
  // password field stays disabled until there is a path, since a password without a file has no
  // use.
  return (
    <Card
      icon={<ShieldCheck />}
      title={text('title')}
      help={<InspectorHelpPopover label={text('help_label')} text={text('help')} />}
    >
      <PropertyRow label={text('file')} tooltip={text('file_hint')}>
        <input
          readOnly
          className="studio-input"
          aria-label={text('file')}
          title={certificatePath}
          placeholder={text('no_file')}
          value={certificatePath}
        />
        <IconButton label={text('pick')} onClick={pick}>
          <FolderOpen />
        </IconButton>
        {certificatePath && (
          <IconButton label={text('clear')} onClick={() => take({ certificatePath: '', password: '' })}>
            <X />
          </IconButton>
        )}
      </PropertyRow>
      <PropertyRow label={text('password')}>
        <DebouncedTextField
          type="password"
          ariaLabel={text('password')}
          disabled={!certificatePath}
          placeholder={text(certificatePath ? 'enter_password' : 'file_first')}
          value={password}
          onCommit={(typed) => onChange({ signing: { certificatePath, password: typed } })}
        />
      </PropertyRow>
      {outcome.info && <p className="packaging-note">{outcome.info}</p>}
      {outcome.error && <Banner tone="err" text={outcome.error} />}
      <div className="packaging-hint">
        <p>{text('none')}</p>
        <StudioButton size="compact" title={text('generate_hint')} loading={isGenerating} onClick={generate}>
          {isGenerating ? t('packaging.signing.generating', '生成中...') : text('generate')}
        </StudioButton>
      </div>
    </Card>
  );
}
