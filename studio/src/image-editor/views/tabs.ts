/*
 * Gives each editor tab its icon and its translated label, with the Chinese label in the table as
 * the fallback.
 */
import {
  Layers,
  type LucideIcon,
  Paintbrush,
  RotateCw,
  Scissors,
  SlidersVertical,
  Sparkles,
  Type,
  WandSparkles,
} from 'lucide-react';
import type { EditorTab } from '../core/state.ts';
import { useTexts } from './context.ts';

/**
 * Being a `Record` over `EditorTab`, the table fails to compile when a tab has no entry.
 */
const TABS: Record<EditorTab, [label: string, icon: LucideIcon]> = {
  crop: ['裁剪', Scissors],
  adjust: ['调色', SlidersVertical],
  filter: ['滤镜', Sparkles],
  transform: ['变换', RotateCw],
  text: ['文字', Type],
  layers: ['图层', Layers],
  draw: ['画笔', Paintbrush],
  aiLayers: ['AI分层', WandSparkles],
};

export function useTab(tab: EditorTab): { label: string; Icon: LucideIcon } {
  const [label, Icon] = TABS[tab];
  return { label: useTexts('imageNode.editorConstants')(`tab_${tab}`, label), Icon };
}
