/*
 * Composes the settings for a work's first screen from two shared parts: ShellPane draws the
 * frame, and ReplaceablePage offers the views of the `entry` slot. The note passed as children
 * appears only while no extension view is in use.
 */
import type { PloqSnapshot } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { ReplaceablePage } from './ReplaceablePage.tsx';
import { ShellPane } from './ShellPane.tsx';

export function EntryPageConfigPane({ snapshot }: { snapshot: PloqSnapshot }) {
  const { t } = useLanguage();
  return (
    <ShellPane title={t('left_sidebar.entry_page.title', '游戏主页')} hintAnchor="entry-page-config-pane">
      <ReplaceablePage
        snapshot={snapshot}
        slot="entry"
        builtinLabel={t('left_sidebar.entry_page.empty', '不使用（无自定义主页）')}
      >
        <p className="prop-note">
          {t(
            'left_sidebar.entry_page.empty_desc',
            '当前没有自定义游戏主页：玩家进入作品后直接走原版开始画面。选择一个已安装扩展的主页后，整个第一屏由该扩展接管。',
          )}
        </p>
      </ReplaceablePage>
    </ShellPane>
  );
}
