/*
 * Draws four icon buttons that move one layer through the stacking order: to the top, up, down or
 * to the bottom. The order comes from the editor's state, and a press passes the layer's key and
 * the chosen move to `moveLayer`.
 */
import { ChevronDown, ChevronsDown, ChevronsUp, ChevronUp } from 'lucide-react';
import { memo } from 'react';
import { IconButton } from '#studio/components/StudioButton.tsx';
import { moveLayer } from '../core/layerEdits.ts';
import { type LayerKey, moveEditorLayer } from '../layers/order.ts';
import { useEditor, useEditorState, useTexts } from './context.ts';

const MOVES = [
  { move: 'top', key: 'move_to_top', label: '置于顶层', shortcut: 'Ctrl/Cmd + ]', Icon: ChevronsUp },
  { move: 'up', key: 'move_up', label: '上移一层', shortcut: ']', Icon: ChevronUp },
  { move: 'down', key: 'move_down', label: '下移一层', shortcut: '[', Icon: ChevronDown },
  { move: 'bottom', key: 'move_to_bottom', label: '置于底层', shortcut: 'Ctrl/Cmd + [', Icon: ChevronsDown },
] as const;

interface OrderButtonsProps {
  layerKey: LayerKey;
  /** Shows the shortcuts. Set where the keys act on this layer. */
  withShortcuts?: boolean;
}

export const OrderButtons = memo(function OrderButtons({ layerKey, withShortcuts }: OrderButtonsProps) {
  const editor = useEditor();
  const t = useTexts('image_node.layers_panel');
  // `moveEditorLayer` also runs as a trial on each render: when it hands back this very array, the
  // move would change nothing and the button is disabled. The check is by identity, so an equal
  // copy would leave the button enabled.
  const order = useEditorState(({ edit }) => edit.layerOrder);
  return MOVES.map(({ move, key, label, shortcut, Icon }) => (
    <IconButton
      key={move}
      label={t(key, label) + (withShortcuts ? ` (${shortcut})` : '')}
      disabled={moveEditorLayer(order, layerKey, move) === order}
      onClick={() => moveLayer(editor, layerKey, move)}
    >
      <Icon />
    </IconButton>
  ));
});
