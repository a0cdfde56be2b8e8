/*
 * Sets how an Android package is signed: with the built-in debug key, or with a custom certificate
 * that is generated here or picked from disk. The section keeps no settings of its own. It shows
 * `android.signing` and sends changes up through `onChange`, while its local state only tracks a
 * generation. Generating first looks for the project's own keystore and goes through the confirm
 * dialog if there is one. Picking a file changes the settings at once, without a question.
 */
import { Check, Copy, Sparkles, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { notify } from '#studio/components/notice.tsx';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useCopyFeedback } from '#studio/components/useCopyFeedback.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { OWN_KEYSTORE, usesPickedKeystore } from '#studio/state/export/androidPackage.ts';
import type { AndroidSection, AndroidSigning } from '#studio/state/export/packagingConfig.ts';
import { Fact } from '../sections.tsx';

/**
 * Goes to the generator as the lifetime and to `Certificate` as the validity it shows. The label
 * reads this constant and not the certificate, so after a change of the number it would also apply
 * to certificates made before.
 */
const VALID_YEARS = 25;

/**
 * `onChange` gets only the fields that change, so its handler has to merge them into the current
 * signing. A switch of the mode sends `mode` alone and relies on the path and alias staying in
 * place.
 */
interface SigningSectionProps {
  projectRoot: string;
  android: AndroidSection;
  onChange: (fields: Partial<AndroidSigning>) => void;
}

export function PackagingSigningSection({ projectRoot, android: { appName, signing }, onChange }: SigningSectionProps) {
  const { t } = useLanguage();
  // One value instead of two flags, so the question can't be open while a certificate is being
  // made.
  const [state, setState] = useState<'idle' | 'asking' | 'generating'>('idle');
  const isGenerating = state === 'generating';
  const report = (error: unknown) =>
    void notify(
      'error',
      t('packaging.signing.generate_failed', '证书生成失败: {reason}', { reason: errorText(error) }),
    );

  // Runs straight from `askOrGenerate` when no keystore exists, and otherwise as the dialog's
  // confirm action. Entering 'generating' also closes the dialog, which is open only in 'asking'.
  // If the bridge fails, `onChange` is not reached and the settings keep the earlier certificate;
  // both outcomes end in 'idle', so the button can be used again.
  async function generate() {
    setState('generating');
    try {
      const made = await getProjectBridge().generateCertificate(projectRoot, appName || 'Vantoro Game', VALID_YEARS);
      const { keystorePath, keyAlias, fingerprint, generatedAt } = made;
      // All values of the new certificate go up in one change, so a fingerprint doesn't end up
      // beside the path of another keystore.
      onChange({ mode: 'custom', keystorePath, keyAlias, fingerprint, generatedAt });
      notify('success', t('packaging.signing.generate_success', '专属发布证书已生成并自动绑定！'));
    } catch (error) {
      report(error);
    }
    setState('idle');
  }
  // An earlier export may have made a key that the settings don't know of. So the author is asked before it is
  // replaced.
  const askOrGenerate = () =>
    getProjectBridge()
      .pathExists(`${projectRoot}/${OWN_KEYSTORE}`)
      .then((hasKey) => (hasKey ? setState('asking') : generate()), report);

  // A dismissed picker gives no path and changes nothing. Failures are not caught here: they
  // reject the promise, and the button's click handler turns them into a notice.
  async function pick() {
    const path = await getProjectBridge().pickSingleFile({ extensions: ['keystore', 'jks', 'p12'] });
    if (!path) return;
    // Paths are stored with forward slashes: `C:\keys\a.jks` becomes `C:/keys/a.jks`.
    const keystorePath = path.replaceAll('\\', '/');
    // Fingerprint and time describe the previous certificate. They are set to undefined
    // explicitly, because a merge would keep them if they were left out. An alias that is already
    // set stays; an empty one becomes 'release'.
    onChange({ keystorePath, keyAlias: signing.keyAlias || 'release', fingerprint: undefined, generatedAt: undefined });
    notify('success', t('packaging.signing.file_selected', '已选择证书文件'));
  }

  const modeLabel = t('packaging.android.signing_mode', '签名模式');
  // A path made only of blanks counts as no certificate. This decides the button labels and
  // whether the certificate's details or the first-time note is shown.
  const hasCertificate = Boolean(signing.keystorePath?.trim());
  const [generateLabel, generatingLabel] = hasCertificate
    ? [t('packaging.signing.renew', '重新生成'), t('packaging.signing.generating', '生成中...')]
    : [
        t('packaging.signing.generate_btn', '一键自动生成专属签名'),
        t('packaging.signing.generating_first', '正在生成专属证书...'),
      ];
  return (
    <>
      <PropertyRow label={modeLabel}>
        <RowSelect
          ariaLabel={modeLabel}
          value={signing.mode}
          options={['debug', 'custom'].map((value) => ({ value, label: t(`packaging.android.sign_${value}`) }))}
          onChange={(mode) => onChange({ mode })}
        />
      </PropertyRow>
      {signing.mode === 'debug' ? (
        <div className="packaging-hint">
          <Sparkles />
          <p>
            {t(
              'packaging.android.debug_sign_hint',
              '内置签名零配置即可在真机直接安装测试。如需上架应用商店，请切换为自定义证书。',
            )}
          </p>
        </div>
      ) : (
        <>
          {hasCertificate ? (
            <Certificate signing={signing} />
          ) : (
            <p className="packaging-note">
              {t(
                'packaging.signing.none_yet',
                '尚未配置独立签名。无需安装任何开发环境，点击即可全自动生成专属正式发布证书：',
              )}
            </p>
          )}
          <div className="flex gap-2">
            <StudioButton
              size="compact"
              variant={hasCertificate ? 'secondary' : 'primary'}
              loading={isGenerating}
              onClick={askOrGenerate}
            >
              {isGenerating ? generatingLabel : generateLabel}
            </StudioButton>
            <StudioButton
              size="compact"
              title={t('packaging.signing.pick_hint', '使用本地已有 .keystore / .jks 文件')}
              onClick={() => pick().catch((error: Error) => notify('error', error))}
            >
              {t(`packaging.signing.${hasCertificate ? 'pick_file' : 'pick_file_btn'}`)}
            </StudioButton>
          </div>
        </>
      )}
      <ConfirmDialog
        open={state === 'asking'}
        danger
        title={t('packaging.signing.renew_title', '重新生成发布证书')}
        message={t(
          'packaging.signing.renew_question',
          '已发布的应用无法用新证书更新，玩家须先卸载旧版本。确定要更换证书吗？',
        )}
        note={t('packaging.signing.renew_backup', '现有证书会移入 .HV/certs 下的备份文件夹。')}
        confirmLabel={t('packaging.signing.renew', '重新生成')}
        onConfirm={generate}
        onCancel={() => setState('idle')}
      />
    </>
  );
}

/**
 * Tells apart the two kinds of custom certificate. A picked file gets a warning, because the
 * package is still signed with the project's own certificate; otherwise the certificate is shown
 * as ready with its validity. The fingerprint row is left out when there is none, as is the case
 * right after `pick`.
 */
function Certificate({ signing }: { signing: AndroidSigning }) {
  const { t } = useLanguage();
  // Only the fingerprint is copied from here, so a set `copiedKey` is enough to show the check
  // mark and needs no comparison with the key.
  const { copiedKey, copyText } = useCopyFeedback(2000);
  const { keystorePath, keyAlias, fingerprint } = signing;
  return (
    <>
      {usesPickedKeystore(signing) ? (
        <div className="packaging-hint is-warn">
          <TriangleAlert />
          <p>
            {t('packaging.signing.picked_note', '所选证书文件仅作记录：安装包仍由工程自己的证书（.HV/certs）签名。')}
          </p>
        </div>
      ) : (
        <div className="packaging-hint is-ok">
          <Check />
          <p>{t('packaging.signing.cert_ready', '发布证书已就绪')}</p>
          <span className="packaging-note">
            {t('packaging.signing.validity', '有效 {years} 年', { years: VALID_YEARS })}
          </span>
        </div>
      )}
      <Fact label={t('packaging.signing.path', '路径')} code>
        {keystorePath}
      </Fact>
      <Fact label={t('packaging.signing.alias', '别名')}>{keyAlias || 'release'}</Fact>
      {fingerprint && (
        <Fact label="SHA-256" code>
          <span className="truncate" title={fingerprint}>
            {fingerprint}
          </span>
          <IconButton
            className="-my-1"
            label={t(`packaging.signing.${copiedKey ? 'fingerprint_copied' : 'copy_fingerprint'}`)}
            onClick={() => copyText(fingerprint, 'fingerprint')}
          >
            {copiedKey ? <Check /> : <Copy />}
          </IconButton>
        </Fact>
      )}
    </>
  );
}
