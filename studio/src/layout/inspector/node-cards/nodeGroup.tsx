import { ChevronDown } from 'lucide-react';
import type { PloqSnapshot } from '#schema';
import { DropdownMenu } from '#studio/components/dropdown/DropdownMenu.tsx';
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { resolveOptions, resolvePropertyHelp } from '#studio/components/inspector/context.ts';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import type { ComponentSchema, CustomControlProps } from '#studio/components/inspector/schema.ts';
import { translate, type TranslateFn } from '#studio/i18n/language.tsx';
import { findStoryNode } from '#studio/state/edits/connections.ts';
import { asText } from '../declarative/controls/fieldControl.ts';

export const createNodeGroupPatch = () => ({ groupName: translate('inspector.nodeGroup.new_name', '新分组') });

/** Whether a node is in a group, and so has the group card. */
export const isGrouped = ({ groupName }: { groupName?: unknown }): boolean =>
  typeof groupName === 'string' && groupName.trim() !== '';

/** The groups of the node's own chapter, each once, in the order of its nodes. */
export function getChapterExistingGroupNames(
  snapshot: Pick<PloqSnapshot, 'chapters'> | null | undefined,
  nodeId: string | undefined,
): string[] {
  const chapter = nodeId ? snapshot?.chapters?.find((candidate) => findStoryNode(candidate, nodeId)) : undefined;
  if (!chapter) return [];
  const names = [...chapter.scenes, ...chapter.interactions].map(({ groupName }) => groupName?.trim() ?? '');
  return [...new Set(names)].filter(Boolean);
}

/** The card for the group under which the star chart folds several nodes into one. */
export function createNodeGroupComponentSchema(t: TranslateFn, existingGroupNames: string[] = []): ComponentSchema {
  return {
    id: 'builtin.nodeGroup',
    title: t('inspector.nodeGroup.title', '路径图合并分组'),
    help: t(
      'inspector.nodeGroup.help',
      '同一分组内的节点在路径图中会合并为一个卡片展示，组内细节自动收起，让整体故事线更清晰。',
    ),
    onRemove: ({ updateFields }) => updateFields({ groupName: undefined }),
    properties: [
      {
        key: 'groupName',
        label: t('inspector.nodeGroup.name_label', '分组名称'),
        type: 'custom',
        options: existingGroupNames.map((name) => ({ label: name, value: name })),
        render: NodeGroupComboboxField,
      },
    ],
  };
}

/** A field for a name, typed or chosen from the property's options. */
function NodeGroupComboboxField({ schema, value, onChange, context }: CustomControlProps) {
  const { t } = context;
  const current = asText(value);
  const names = resolveOptions(schema, context).flatMap(({ label }) => (label.trim() ? [label] : []));
  const selectExisting = t('inspector.nodeGroup.select_existing', '选择已有分组');
  return (
    <PropertyRow label={schema.label} tooltip={schema.tooltip} help={resolvePropertyHelp(schema, value, context)}>
      <div className="group-combobox">
        <DebouncedTextField
          value={current}
          onCommit={onChange}
          // An empty name removes the card. So the text is taken over only when the author leaves the field.
          debounceMs={Infinity}
          placeholder={schema.placeholder ?? t('inspector.nodeGroup.placeholder', '输入或选择分组名称')}
          ariaLabel={schema.label}
        />
        {names.length > 0 && (
          <DropdownMenu
            align="end"
            minWidth={180}
            ariaLabel={selectExisting}
            trigger={
              <button type="button" title={selectExisting} aria-label={selectExisting}>
                <ChevronDown />
              </button>
            }
            items={[
              {
                id: 'header',
                header: true,
                label: t('inspector.nodeGroup.current_chapter_groups', '本章节已有分组'),
              },
              ...names.map((name) => ({ id: `group:${name}`, label: name, checked: name === current })),
            ]}
            onPick={(id) => onChange(id.slice('group:'.length))}
          />
        )}
      </div>
    </PropertyRow>
  );
}
