/*
 * Sums up what the APK will be made with, so the author can check it before starting. The base
 * variant is the one thing that can be changed here, and the choice goes straight to the caller,
 * which owns it and passes back whether that base is available. The account comes from the login
 * session, and the other facts are read from the Android settings.
 */
import { Check, CircleAlert, KeyRound, TriangleAlert, User } from 'lucide-react';
import { useAuth } from '#studio/auth/session/context.ts';
import { RowSelect } from '#studio/components/inputs/RowSelect.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { type TranslateFn, useLanguage } from '#studio/i18n/language.tsx';
import type { AndroidBaseVariant } from '#studio/platform/desktopBridge.ts';
import type { AndroidSection } from '#studio/state/export/packagingConfig.ts';
import { Card, Fact } from '../sections.tsx';

/**
 * The const assertion keeps the values as the literals 'standard' and 'diagnostic'. As plain
 * strings they would not fit AndroidBaseVariant in the select.
 */
const variants = (t: TranslateFn) =>
  [
    { value: 'standard', label: t('packaging.base.variant_release', '正式基座（默认）') },
    {
      value: 'diagnostic',
      label: t('packaging.base.variant_diagnostic', '诊断基座（仅测试，开放调试与视频错误日志）'),
    },
  ] as const;

interface OverviewCardProps {
  android: AndroidSection;
  variant: AndroidBaseVariant;
  /** Undefined while it is being checked. */
  isBaseAvailable: boolean | undefined;
  onVariantChange: (variant: AndroidBaseVariant) => void;
}

export function AndroidPackageOverviewCard({ android, variant, isBaseAvailable, onVariantChange }: OverviewCardProps) {
  const { t } = useLanguage();
  const { user } = useAuth();
  const variantLabel = t('packaging.android.base_variant', '打包基座');
  const engine = t('packaging.base.title', 'Android 离线导出引擎');
  // Used only once the base is known to be absent. The standard one reads as being prepared, since
  // a run fetches it, while the diagnostic one has to be there beforehand and reads as missing.
  const missing =
    variant === 'diagnostic'
      ? t('packaging.base.diagnostic_missing', '诊断基座缺失')
      : t('packaging.base.missing_short', '准备中');
  // Offered as help only while the diagnostic variant is chosen.
  const diagnosticNote = t('packaging.base.diagnostic_note', '诊断 APK 将单独命名，不覆盖正式 APK；请勿对外分发。');
  // The base is compared with undefined and not just tested for truth, or an absent base would
  // show as still being checked. An empty nickname falls back to the username. A signing mode
  // other than 'debug' shows the text for a custom certificate.
  return (
    <>
      <Card>
        <PropertyRow label={variantLabel} help={variant === 'diagnostic' ? diagnosticNote : undefined}>
          <RowSelect ariaLabel={variantLabel} options={variants(t)} value={variant} onChange={onVariantChange} />
        </PropertyRow>
      </Card>
      <Card>
        <Fact label={t('packaging.base.author', '发布作者账号')} tone={user ? 'ok' : 'err'}>
          {user ? <User /> : <CircleAlert />}
          {user ? user.nickname || user.username : t('packaging.base.no_author', '未登录 (严禁打包)')}
        </Fact>
        <Fact label={t('packaging.android.app_name', '软件名称')}>
          <strong>{android.appName}</strong>
        </Fact>
        <Fact label={t('packaging.android.package_name', '应用包名')} code>
          {android.packageName}
        </Fact>
        <Fact label={t('packaging.android.version', '版本信息')}>
          {android.versionName} (Build {android.versionCode})
        </Fact>
        {isBaseAvailable === undefined ? (
          <Fact label={engine}>{t('common.checking', '检查中')}</Fact>
        ) : (
          <Fact label={engine} tone={isBaseAvailable ? 'ok' : 'warn'}>
            {isBaseAvailable ? <Check /> : <TriangleAlert />}
            {isBaseAvailable ? t('packaging.base.ready_short', '已就绪') : missing}
          </Fact>
        )}
        <Fact label={t('packaging.android.signing_mode', '签名模式')}>
          <KeyRound />
          {t(`packaging.android.sign_${android.signing.mode === 'debug' ? 'debug' : 'custom'}_short`)}
        </Fact>
      </Card>
    </>
  );
}
