/*
 * Brings the packaging settings, the login, the base package and the run together in one dialog
 * that makes an APK. The start button leads to checkAndStart, which either sends the author to the
 * detailed settings, asks about a billing warning, or goes on to start. From there run.start
 * drives the packaging pipeline, and the shell follows the run's status. The notes, the billing
 * check and the pipeline all use the same snapshot, so the warnings are about the work that gets
 * packaged.
 */
import { LogIn, Package, Smartphone } from 'lucide-react';
import { useCallback, useState } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { Banner } from '#studio/components/Banner.tsx';
import { ConfirmDialog } from '#studio/components/dialog/ConfirmDialog.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useAnswer } from '#studio/components/useAnswer.ts';
import { useLanguage } from '#studio/i18n/language.tsx';
import { type AndroidBaseVariant, getProjectBridge } from '#studio/platform/desktopBridge.ts';
import {
  ANDROID_PACKAGING_STEPS,
  billingKeyWarning,
  runAndroidPackagingPipeline,
} from '#studio/state/export/androidPackage.ts';
import { PACKAGE_NAME_REGEX, transcodeSelectionOf } from '#studio/state/export/packagingConfig.ts';
import { saveSharedTranscodeRecipe } from '#studio/state/export/recipes.ts';
import { ExtensionLoadingNote } from '../ExtensionLoadingNote.tsx';
import { PackageActions, PackagingDialogShell, type SetupTab } from '../PackagingDialogShell.tsx';
import { LockNote, ToDetails, TranscodeCard } from '../sections.tsx';
import { type ExportDialogProps, useExportedWork, usePackagingConfig } from '../usePackagingConfig.ts';
import { cancelledPackage, success, usePackagingRun } from '../usePackagingRun.ts';
import { AndroidPackageOverviewCard } from './AndroidPackageOverviewCard.tsx';
import { BillingKeySelector } from './BillingKeySelector.tsx';
import { PackagingAndroidForm } from './PackagingAndroidForm.tsx';

export function AndroidPackageDialog(props: ExportDialogProps) {
  const { projectRoot, onCancel } = props;
  const snapshot = useExportedWork(props);
  const { t } = useLanguage();
  const { user, openLoginModal } = useAuth();
  const run = usePackagingRun();
  const settings = usePackagingConfig(props, snapshot);
  const [tab, setTab] = useState<SetupTab>('overview');
  const [baseVariant, setBaseVariant] = useState<AndroidBaseVariant>('standard');
  // The warning awaiting an answer. The confirm dialog is open as long as there is text here.
  const [question, setQuestion] = useState<string>();
  // Keeps the same function between renders until the variant changes. An inline arrow would be a
  // new question for useAnswer on every render.
  const base = useAnswer(useCallback(() => getProjectBridge().getAndroidBaseStatus(baseVariant), [baseVariant]));
  const { config, change, patch } = settings;
  // Stands below all the hooks, which must run on every render, and lets the code below rely on a
  // config.
  if (!config) return null;

  const signIn = () =>
    openLoginModal(t('packaging.dialog.login_reason', '打包 Android 原生应用必须登录创作者账号以登记作品'));
  // Also resets the run, because the shell shows the settings only while the status is 'ready'.
  // After a failed run, switching the tab alone would leave the progress on screen.
  const showDetails = () => {
    setQuestion(undefined);
    setTab('config');
    run.reset();
  };
  const start = () => {
    // The pipeline needs the user's id, and a retry can come here after the login has ended, so
    // the user is checked again and not just by the button.
    if (!user) return signIn();
    // Closes the confirm dialog when its confirmation led here.
    setQuestion(undefined);
    // The run does not wait for this save.
    void saveSharedTranscodeRecipe(projectRoot, transcodeSelectionOf(config.android));
    void run.start({
      cancelled: cancelledPackage(
        t('packaging.dialog.cancelled_detail', '任务已停止，未发布新的 APK；已完成的素材缓存可供下次复用。'),
      ),
      failed: (message) => ({
        log: { kind: 'error', text: t('export_log.packaging_failed', '打包失败: {message}', { message }) },
      }),
      async run(onProgress, signal) {
        // Takes the snapshot, config and variant from the render in which the run was started, so
        // values chosen in a later render don't reach it.
        const request = { projectRoot, snapshot, config, baseVariant, authorUserId: user.userId, onProgress, signal };
        const path = await runAndroidPackagingPipeline(request);
        // The detail line names just the file, while the log gives the whole path:
        // '/work/build/apk/demo.apk' becomes 'demo.apk' in the detail.
        return {
          title: t('packaging.dialog.done_title', 'Android APK 打包完成！'),
          detail: t('export_log.written_build_apk', '产物已输出至 build/apk/{value}', {
            value: path.split('/').at(-1),
          }),
          log: success(t('export_log.packaged', '打包成功！产物位置: {path}', { path })),
        };
      },
    });
  };
  // Both the start button and a retry come through here, so settings changed after a failure are
  // checked again. The package name goes first, so that nobody is asked to confirm a run that
  // can't start yet.
  const checkAndStart = () => {
    // With an invalid package name, shows the settings, where the field says what is wrong.
    if (!PACKAGE_NAME_REGEX.test(config.android.packageName)) return showDetails();
    // A warning only pauses the start. Confirming it calls start directly, without a second check,
    // and declining opens the details, where a signed-in author can choose another key.
    const warning = billingKeyWarning(snapshot, config.billingKeyId);
    return warning ? setQuestion(warning) : start();
  };

  // Only the diagnostic base package has to be there already. The run itself fetches a missing standard one.
  const lacksBase = baseVariant === 'diagnostic' && !base.value?.available;
  // When signed out, the main button turns into a login button and stays enabled even if the base
  // is lacking. For a signed-in author with the diagnostic variant it is disabled until the check
  // answers that the base is there; with the standard variant the base never blocks it.
  const actions = (
    <PackageActions
      run={run}
      openLabel={t('packaging.dialog.open_folder', '打开输出文件夹')}
      onOpen={() => void showFolder(`${projectRoot}/build/apk`)}
      onRetry={checkAndStart}
      onSettings={showDetails}
      onClose={onCancel}
    >
      <StudioButton variant="primary" disabled={Boolean(user) && lacksBase} onClick={user ? checkAndStart : signIn}>
        {user ? <Package /> : <LogIn />}
        {user ? t('packaging.dialog.btn_start', '打包 APK') : t('packaging.dialog.login_first', '请先登录创作者账号')}
      </StudioButton>
    </PackageActions>
  );

  // A failed base check reaches the overview card as false, since undefined would read as still
  // checking. The confirm dialog stands beside the shell, not in it, because a retry can raise a
  // question while the shell shows progress.
  return (
    <>
      <PackagingDialogShell
        icon={<Smartphone />}
        title={t('packaging.dialog.title', '打包为 Android 原生应用 (.apk)')}
        run={run}
        steps={ANDROID_PACKAGING_STEPS}
        tabs={{ value: tab, onChange: setTab }}
        actions={actions}
        onClose={onCancel}
      >
        <LockNote snapshot={snapshot} />
        <ExtensionLoadingNote snapshot={snapshot} target="standalone-web" />
        {tab === 'overview' ? (
          <>
            {!user && (
              <Banner
                tone="err"
                text={t('packaging.dialog.signed_out', '尚未登录创作者账号。打包时需要向云端登记作品。')}
              >
                <StudioButton size="compact" onClick={signIn}>
                  <LogIn />
                  {t('welcome.login_card.sign_in', '立即登录')}
                </StudioButton>
              </Banner>
            )}
            <AndroidPackageOverviewCard
              android={config.android}
              variant={baseVariant}
              isBaseAvailable={base.error ? false : base.value?.available}
              onVariantChange={setBaseVariant}
            />
            <TranscodeCard section={config.android} onChange={(fields) => patch('android', fields)} />
            <ToDetails
              hint={t('packaging.dialog.change_hint', '需要修改图标或签名证书？')}
              label={t('packaging.dialog.edit_settings', '修改详细参数与证书配置')}
              onClick={showDetails}
            />
          </>
        ) : (
          <>
            <PackagingAndroidForm {...{ projectRoot, config, settings }} meta={snapshot.main.meta} />
            {user && (
              <BillingKeySelector
                value={config.billingKeyId}
                onChange={(billingKeyId) => change(() => ({ billingKeyId }))}
              />
            )}
          </>
        )}
      </PackagingDialogShell>
      <ConfirmDialog
        open={Boolean(question)}
        message={<span className="whitespace-pre-line">{question}</span>}
        onConfirm={start}
        onCancel={showDetails}
      />
    </>
  );
}
