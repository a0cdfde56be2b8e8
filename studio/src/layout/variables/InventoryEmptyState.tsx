/*
 * Fills the place of the property sheet when a kind has no entries, with a title, a description, a
 * hint and an icon chosen by that kind.
 */
import { Box, ChartColumn } from 'lucide-react';
import { EmptyPanel } from '#studio/components/EmptyPanel.tsx';
import { useLanguage } from '#studio/i18n/language.tsx';
import type { InventoryKind } from '#studio/state/edits/inventory.ts';

/**
 * With satisfies, the compiler checks that each kind has texts and still knows the exact field
 * names, so a misspelt one is an error.
 */
const TEXTS = {
  variables: {
    title: '暂无数值变量',
    description: '用变量记录生命值、好感度或金币等剧情数值。',
    hint: '点击上方加号，添加第一个变量',
  },
  items: {
    title: '暂无道具线索',
    description: '用道具和线索记录玩家的收集与发现。',
    hint: '点击上方加号，添加第一个道具',
  },
} satisfies Record<InventoryKind, Record<string, string>>;

export function InventoryEmptyState({ kind }: { kind: InventoryKind }) {
  const { t } = useLanguage();
  const { title, description, hint } = TEXTS[kind];
  const Icon = kind === 'variables' ? ChartColumn : Box;
  return (
    <EmptyPanel
      icon={<Icon aria-hidden />}
      title={t(`left_sidebar.${kind}.empty_title`, title)}
      footer={<small className="text-xs text-faint">{t(`left_sidebar.${kind}.empty_hint`, hint)}</small>}
    >
      {t(`left_sidebar.${kind}.empty_description`, description)}
    </EmptyPanel>
  );
}
