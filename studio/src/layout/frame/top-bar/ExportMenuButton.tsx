/*
 * Renders the export button with its dropdown of release targets and the project bundle. Each
 * target holds its texts together with the action to run. For the menu it is turned into an item
 * without the action, so a pick comes back as an id and is looked up among the targets again.
 * Outside the desktop app the menu offers the bundle alone.
 */
import { Apple, FolderArchive, Globe, Monitor, Smartphone, Upload } from 'lucide-react';
import type { ReactNode } from 'react';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import type { DropdownMenuItem } from '#studio/components/dropdown/DropdownMenuList.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import { IconChevronDown } from '../frame.tsx';

/**
 * The callbacks take over the whole export. This component keeps no state and doesn't wait for
 * them.
 */
export interface ExportMenuButtonProps {
  /** False in a plain browser, which can only export the bundle. */
  desktopMode: boolean;
  onExportWeb: () => void;
  onExportDesktop: (platform: 'win32' | 'darwin') => void;
  onPackageAndroid: () => void;
  onExportPloq: () => void;
  /** Whether the work compiles for players. If not, it can't be exported. */
  hasResult?: boolean;
}

/**
 * The id links the menu row to its action, so it has to be unique among the releases and the
 * backup. It also ends up in the markup as data-tag.
 */
interface Target {
  id: string;
  icon: ReactNode;
  title: string;
  tag: string;
  desc: string;
  run: () => void;
}

/**
 * Leaving out hasResult enables the button, as it defaults to true.
 */
export function ExportMenuButton({
  desktopMode,
  onExportWeb,
  onExportDesktop,
  onPackageAndroid,
  onExportPloq,
  hasResult = true,
}: ExportMenuButtonProps) {
  const { t } = useLanguage();
  // The order here is the order of the cards in the menu. The list is built on each render, so
  // texts follow the language and actions use the current callbacks.
  const releases: Target[] = [
    {
      id: 'web',
      icon: <Globe />,
      title: t('topbar.export.web', 'Web 网页发布包 (含视频)'),
      tag: t('topbar.export.web_tag', '推荐 · 即开即玩'),
      desc: t('topbar.export.web_desc', '自包含独立 HTML5 播放器与转码视频，手机/电脑浏览器打开即玩，支持一键静态部署'),
      run: onExportWeb,
    },
    {
      id: 'win32',
      icon: <Monitor />,
      title: t('topbar.export.windows', 'Windows 桌面应用 (.exe)'),
      tag: t('topbar.export.desktop_tag', '桌面端'),
      desc: t('topbar.export.windows_desc', '封装为独立全屏窗口程序，双击即玩，产出可直接分发的目录'),
      // The argument is what reaches the packaging. The id above only identifies the menu row, so
      // the two have to be changed together.
      run: () => onExportDesktop('win32'),
    },
    {
      id: 'darwin',
      icon: <Apple />,
      title: t('topbar.export.mac', 'macOS 桌面应用 (.app)'),
      tag: t('topbar.export.desktop_tag', '桌面端'),
      desc: t('topbar.export.mac_desc', '与 Windows 共用同一套播放器与宿主，对外分发前需在 Mac 上完成签名公证'),
      run: () => onExportDesktop('darwin'),
    },
    {
      id: 'android',
      icon: <Smartphone />,
      title: t('topbar.export.android', 'Android 原生应用 (.apk)'),
      tag: t('topbar.export.android_tag', '手机安装包'),
      desc: t('topbar.export.android_desc', '免环境一键打包为独立 Android APK 安装包，支持安装至安卓手机或车机设备'),
      run: onPackageAndroid,
    },
  ];
  const backup: Target = {
    id: 'ploq',
    icon: <FolderArchive />,
    title: t('topbar.export.bundle', '作品工程包 (.ploq)'),
    tag: t('topbar.export.bundle_tag', '工程备份'),
    desc: t(
      'topbar.export.bundle_desc',
      '完整导出剧情蓝图结构、节点逻辑与状态数据，用于作品归档或跨设备导入；不含视频、图片和音频',
    ),
    run: onExportPloq,
  };

  // The separator comes with the releases, so the browser's menu doesn't start with a stray line.
  // On the desktop the menu has 7 items: the heading, 4 releases, the separator and the bundle. In
  // a browser it has 2.
  const releaseCards = desktopMode ? [...releases.map(toMenuItem), { id: 'sep-backup', separator: true }] : [];
  const title = t('topbar.export.title', '作品发布与导出');
  const heading = (
    <>
      <p className="text-base font-semibold text-text">{title}</p>
      <p>{t('topbar.export.desc', '选择发布目标平台或导出工程数据备份')}</p>
    </>
  );
  // A pick is searched in releases and backup together. The ids "title" and "sep-backup" belong to
  // no target, so they would run nothing.
  return (
    <DropdownMenu
      align="end"
      minWidth={460}
      contentClassName="export-menu"
      ariaLabel={title}
      items={[{ id: 'title', header: true, label: heading }, ...releaseCards, toMenuItem(backup)]}
      onPick={(picked) => [...releases, backup].find(({ id }) => id === picked)?.run()}
      trigger={
        <StudioButton
          variant="primary"
          size="compact"
          disabled={!hasResult}
          title={t('topbar.export.tooltip', '作品发布与打包导出')}
        >
          <Upload />
          {t('topbar.export.button', '导出')}
          <IconChevronDown className="top-bar-chevron" />
        </StudioButton>
      }
    />
  );
}

/**
 * Stands below the component that uses it, which works because it is first called on a render,
 * after the module has been evaluated. The tag and the description are part of the label, as the
 * item gets no separate fields for them.
 */
const toMenuItem = ({ id, icon, title, tag, desc }: Target): DropdownMenuItem => ({
  id,
  icon,
  label: (
    <>
      <span className="flex items-center gap-2 font-medium">
        {title}
        <span data-tag={id} className="export-menu-tag">
          {tag}
        </span>
      </span>
      <span className="text-xs text-muted">{desc}</span>
    </>
  ),
});
