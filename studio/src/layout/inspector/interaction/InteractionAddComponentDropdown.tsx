/*
 * Draws the menu at the foot of an interaction's inspector, through which branches, cards and game
 * layers are added. The menu keeps no record of what exists: a pick calls a mutation or sends a
 * patch, and the rows read from the interaction's data whether their card is already there. Such a
 * row is disabled and says why, so that adding can't run a second time over a card the author has
 * set up. The game layers come from the caller, which receives the function that closes the menu.
 */
import { AudioLines, FolderTree, GitBranch, Music, WandSparkles } from 'lucide-react';
import type { ReactNode } from 'react';
import type { PloqInteraction } from '#schema';
import { useLanguage } from '#studio/i18n/language.tsx';
import { AddComponentMenu, MenuRow, type MenuRowProps } from '../node-cards/AddComponentMenu.tsx';
import { createNodeGroupPatch, isGrouped } from '../node-cards/nodeGroup.tsx';
import { ZONE_MUSIC_MOUNT_PATCH } from '../node-cards/zoneMusic.ts';
import type { UpdateNode } from '../nodeUpdate.ts';
import type { InteractionNodeMutations } from './mutations.ts';

interface InteractionAddComponentDropdownProps {
  data: PloqInteraction;
  onUpdateNode: UpdateNode;
  mutations: InteractionNodeMutations;
  /** The game layers that can be added. */
  layerMenu: (close: () => void) => ReactNode;
}

/** Adds a branch, or a card that the node doesn't have yet. */
export function InteractionAddComponentDropdown({
  data,
  onUpdateNode,
  mutations,
  layerMenu,
}: InteractionAddComponentDropdownProps) {
  const { t } = useLanguage();
  return (
    <div className="inspector-foot">
      <AddComponentMenu
        triggerLabel={t('inspector.interaction.add_component', '添加组件 +')}
        triggerTitle={t(
          'inspector.interaction.add_component_title',
          '点击在当前交互节点上挂载全新路径分支或交互游戏层',
        )}
        sections={(close) => {
          // The obstacle may be false so that callers can write a condition followed by && and the
          // text. With inheritThemeBgm at false the text arrives, and the row gets its badge and
          // is disabled; with true or a missing field, spreading false adds nothing and the row
          // stays usable.
          const row = (icon: MenuRowProps['icon'], label: string, add: () => void, obstacle?: string | false) => (
            <MenuRow
              icon={icon}
              label={label}
              {...(obstacle && {
                disabled: true,
                title: obstacle,
                badge: t('inspector.common.added', '已添加'),
                badgeTone: 'muted',
              })}
              onClick={() => {
                add();
                close();
              }}
            />
          );
          // The branch row has no obstacle, because an interaction can have several branches. The
          // music and effects rows compare with false exactly, since a record without the flag
          // still follows the theme. The zone music row looks only at whether the field is
          // defined.
          return [
            {
              title: t('inspector.interaction.group_branching', '分支与玩法出口'),
              content: row(
                GitBranch,
                t('inspector.interaction.add_branch_item', '分支（按钮贴片 + 画面出口）'),
                mutations.handleAddBranch,
              ),
            },
            {
              title: t('inspector.interaction.group_effects', '视听效果增强'),
              content: (
                <>
                  {row(
                    Music,
                    t('inspector.interaction.add_bgm', '独立背景音乐 (仅限本节点)'),
                    mutations.handleAddBgm,
                    data.inheritThemeBgm === false &&
                      t('inspector.interaction.bgm_already_added', '当前节点已挂载独立背景音乐'),
                  )}
                  {row(
                    WandSparkles,
                    t('inspector.interaction.add_fx', '转场与视觉动效'),
                    mutations.handleAddFx,
                    data.inheritThemeFx === false &&
                      t('inspector.interaction.fx_already_added', '当前节点已挂载视觉效果'),
                  )}
                  {row(
                    AudioLines,
                    t('inspector.zoneMusic.add_item', '背景音乐 (连贯播放)'),
                    () => onUpdateNode(ZONE_MUSIC_MOUNT_PATCH),
                    data.zoneMusic !== undefined &&
                      t('inspector.interaction.zone_music_already_added', '当前节点已挂载连贯背景音乐'),
                  )}
                </>
              ),
            },
            {
              title: t('inspector.interaction.group_organization', '组织管理'),
              content: row(
                FolderTree,
                t('inspector.nodeGroup.add_item', '路径图合并分组'),
                () => onUpdateNode(createNodeGroupPatch()),
                isGrouped(data) && t('inspector.nodeGroup.already_added', '当前节点已挂载打包分组'),
              ),
            },
            { title: t('inspector.interaction.custom_layer_tag', '交互游戏层'), content: layerMenu(close) },
          ];
        }}
      />
    </div>
  );
}
