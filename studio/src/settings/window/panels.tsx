/*
 * Turns the id of a section into the panel shown for it. Four ids have panels here, partly built
 * from dialogs in their embedded form; other ids are looked up in a map that code elsewhere can
 * fill without changing this module. What the host knows of the open work goes only to the data
 * panel, which hands it on to the recycle bin. Desktop actions use the global bridge or helpers,
 * and the rows that need the desktop are left out in the browser.
 */
import { BookOpen, Download, FolderOpen, Languages, LayoutGrid, Plug, RotateCcw } from 'lucide-react';
import { type ReactNode, Suspense } from 'react';
import { useAuth } from '#studio/auth/session/context.ts';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { notify } from '#studio/components/notice.tsx';
import { SettingsGroup, SettingsRow } from '#studio/components/settings-frame/SettingsRows.tsx';
import { showFolder } from '#studio/components/showFolder.ts';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { isDesktopRuntime } from '#studio/platform/desktopBridge.ts';
import { dialogRegistry } from '#studio/registries/registries.ts';
import type { RecycleBinEntry } from '#studio/state/edits/recycleBin.ts';
import { changeDraftsLocation } from '../draftsLocation.ts';
import { resetOnboardingState } from '../onboarding/state.ts';
import { AboutDialog } from './AboutDialog.tsx';
import { PerformanceSettingsDialog } from './PerformanceSettingsDialog.tsx';
import { RecycleBinDialog } from './RecycleBinDialog.tsx';
import { WebHostsGroup } from './WebHostsGroup.tsx';

/** What the panels know of the open work. */
export interface SettingsHost {
  /**
   * The recycle bin is shown only if both this and chapterUnitId are non-empty. Otherwise a line
   * of text says that no chapter is open.
   */
  projectRoot?: string | null;
  /** The chapter whose deleted nodes can be restored. */
  chapterUnitId?: string | null;
  chapterLabel?: string;
  /**
   * If the host gives none, the data panel passes a function that returns false for each entry, so
   * the bin can still be shown.
   */
  onRestore?: (entry: RecycleBinEntry) => boolean;
}

/** The panels that the shell registers, by section. They load on first use. */
export const featurePanels = new Map<string, ReactNode>();

/**
 * The ids tested here must match those in the list of sections; the parameter is a plain string,
 * so the compiler won't notice a mismatch. An id with neither a branch nor an entry in the map
 * renders nothing. The map isn't observed: a panel that is registered after a render appears only
 * with the next one.
 */
export function SettingsPanel({ section, host }: { section: string; host: SettingsHost }) {
  if (section === 'general') return <GeneralSettingsPanel />;
  // Embedded in the settings, the dialog has no window of its own to close, so its cancel callback
  // does nothing.
  if (section === 'performance') return <PerformanceSettingsDialog embedded onCancel={() => undefined} />;
  if (section === 'data') return <DataSafetySettingsPanel {...host} />;
  if (section === 'about') return <AboutSettingsPanel />;
  // This boundary keeps the wait for a lazy panel inside the panel's own area, while the
  // navigation around it stays visible.
  return <Suspense>{featurePanels.get(section)}</Suspense>;
}

/**
 * The const assertion keeps the values as the literals "zh" and "en" instead of widening them to
 * string, so they can be checked against the language type that setLang takes.
 */
const LANGUAGES = [
  { value: 'zh', label: '简体中文' },
  { value: 'en', label: 'English' },
] as const;

function GeneralSettingsPanel() {
  const { lang, setLang, t } = useLanguage();
  // One text serves as the title of the row and as the accessible name of the control's group, so
  // the two always agree.
  const language = t('settings.general.language', '语言');

  // Asks the desktop bridge to check and turns the returned phase into at most one notice. A
  // missing bridge or a phase that isn't named here gives no notice at all, while a rejected call
  // shows its own error.
  async function checkForUpdate(): Promise<void> {
    try {
      const status = await globalThis.vantoroDesktop?.checkForUpdate();
      // A version that is already being fetched, or has been, counts as found too. With the phase
      // "downloading" isFound is true and neither test below it matches, so one notice appears. A
      // missing status becomes an empty string, which matches none of the phases.
      const isFound = ['available', 'downloading', 'downloaded'].includes(status?.phase ?? '');
      if (isFound) notify('info', t('settings.update.available', '发现新版本，可在顶栏完成更新'));
      if (status?.phase === 'not-available') notify('success', t('settings.update.up_to_date', '已是最新版本'));
      if (status?.phase === 'error') notify('error', t('settings.update.error', '检查更新失败，请稍后重试'));
    } catch (error) {
      notify('error', error as Error);
    }
  }

  // In the browser the first group holds only the language, since the rows for the drafts folder
  // and the update check are rendered just on the desktop.
  return (
    <>
      <SettingsGroup title={t('settings.group.general', '常规')}>
        <SettingsRow
          title={language}
          desc={t('settings.general.language_desc', '界面显示语言，切换后立即生效')}
          control={
            <div role="group" aria-label={language}>
              <SegmentedControl options={LANGUAGES} value={lang} onChange={setLang} />
            </div>
          }
        />
        {isDesktopRuntime() && (
          <>
            <SettingsRow
              title={t('welcome.drafts_location.label', '草稿保存位置')}
              desc={t('settings.drafts_location.desc', '作品草稿与自动保存的落盘目录')}
              control={
                <StudioButton onClick={() => void changeDraftsLocation(t)}>
                  <FolderOpen />
                  {t('welcome.drafts_location.change', '更改')}
                </StudioButton>
              }
            />
            <SettingsRow
              title={t('settings.update.title', '检查更新')}
              desc={t('settings.update.desc', '手动检查 Vantoro.AI Studio 新版本')}
              control={
                <StudioButton onClick={() => void checkForUpdate()}>
                  <Download />
                  {t('settings.update.check', '检查更新')}
                </StudioButton>
              }
            />
          </>
        )}
      </SettingsGroup>
      <SettingsGroup title={t('settings.group.general_hint', '说明')}>
        <SettingsRow>
          <p className="flex items-center gap-2 text-muted">
            <Languages size={14} className="flex-none" />
            {t('settings.general.note', '语言等偏好立即生效并持久化，无需重启。')}
          </p>
        </SettingsRow>
      </SettingsGroup>
    </>
  );
}

/**
 * Taking onRestore out of the props gives it a default; the rest stays together in work, so that
 * it can be spread into the recycle bin once a chapter is known. The hosts and the maintenance
 * rows don't depend on an open work and are rendered either way.
 */
function DataSafetySettingsPanel({ onRestore = () => false, ...work }: SettingsHost) {
  const { t } = useLanguage();
  const { user } = useAuth();
  const resetHints = () => {
    // Without a signed-in user the id is undefined; the reset is still requested and reported as
    // done.
    resetOnboardingState(user?.userId);
    notify('success', t('onboarding.reset_done', '已重置新手引导与提示'));
  };
  const openLogs = async () => {
    const folder = await globalThis.vantoroDesktop?.getLogDir();
    // Without a bridge, or if it returns no path, there is no folder to show and the click has no
    // effect.
    if (folder) await showFolder(folder);
  };
  return (
    <>
      {work.projectRoot && work.chapterUnitId ? (
        <RecycleBinDialog embedded onRestore={onRestore} {...work} />
      ) : (
        <p className="mb-6 text-muted">
          {t('settings.recycle.no_project', '当前没有打开的作品章节，回收池按作品章节隔离存放。')}
        </p>
      )}
      <WebHostsGroup />
      <SettingsGroup title={t('settings.group.diagnostics', '诊断与维护')}>
        {isDesktopRuntime() && (
          <SettingsRow
            title={t('settings.log.title', '日志目录')}
            desc={t('settings.log.desc', '排查问题时可打包日志反馈')}
            control={
              <StudioButton onClick={() => void openLogs()}>
                <FolderOpen />
                {t('settings.log.open', '打开')}
              </StudioButton>
            }
          />
        )}
        <SettingsRow
          title={t('onboarding.reset_title', '重置新手引导与提示')}
          desc={t('onboarding.reset_desc', '重新查看新手提示与功能引导')}
          control={
            <StudioButton onClick={resetHints}>
              <RotateCcw />
              {t('onboarding.reset_action', '重置')}
            </StudioButton>
          }
        />
      </SettingsGroup>
    </>
  );
}

/**
 * The embedded dialog has open fixed to true, because choosing the section is what shows it. The
 * rows below it open separate dialogs through the registry instead of rendering them here.
 */
function AboutSettingsPanel() {
  const { t } = useLanguage();
  // Builds the button of a documentation row; the rows differ only in id and icon. The id is used
  // both for the dialog to open and for the id in its options, so passing it once keeps the two
  // equal. It must be an id that the dialog registry knows.
  const opener = (id: string, icon: ReactNode) => (
    <StudioButton onClick={() => dialogRegistry.open(id, {}, { id })}>
      {icon}
      {t('common.open', '打开')}
    </StudioButton>
  );
  return (
    <div className="flex flex-col gap-6">
      <AboutDialog open embedded onCancel={() => undefined} />
      <SettingsGroup title={t('settings.group.docs', '扩展与开发文档')}>
        <SettingsRow
          title={t('topbar.help.extension_docs', '扩展开发文档')}
          desc={t('settings.about.extension_docs_desc', '扩展机制与开发入门')}
          control={opener('builtin.dialog.helpExtensionDocs', <BookOpen />)}
        />
        <SettingsRow
          title={t('topbar.help.extension_api_reference', '扩展 API 参考')}
          desc={t('settings.about.api_ref_desc', '面向扩展开发的 API 契约')}
          control={opener('builtin.dialog.extensionApiReference', <Plug />)}
        />
        <SettingsRow
          title={t('topbar.help.ui_components_gallery', 'UI 组件库与交互预览')}
          desc={t('settings.about.ui_gallery_desc', '工作台 UI 组件示例与用法')}
          control={opener('builtin.dialog.helpUiComponents', <LayoutGrid />)}
        />
      </SettingsGroup>
    </div>
  );
}
