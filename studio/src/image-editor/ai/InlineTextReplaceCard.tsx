/*
 * Works out the present text of a picture layer, takes the text that is to replace it and hands
 * both to handleReplaceStickerText. The card closes as soon as it is submitted, so the running
 * task is followed through `replacingProgress` in the editor state, under the layer's id. A card
 * opened again for the same layer during the task therefore shows it as running and accepts no
 * second one.
 */
import clsx from 'clsx';
import { LoaderCircle, WandSparkles, X } from 'lucide-react';
import { useState } from 'react';
import { isComposing } from '#studio/components/keyboard.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import type { StickerLayer } from '../layers/records.ts';
import { useEditorState, useSession, useTexts } from '../views/context.ts';
import { plainResultName } from './extractedLayers.ts';
import { CreditBadge } from './pricing.tsx';
import { TEXT_REPLACE_MODEL_KEY } from './textTasks.ts';
import { handleReplaceStickerText } from './textTools.ts';

interface CardProps {
  layer: StickerLayer;
  /** The classes that place the card beside or inside the layer. */
  className: string;
  /**
   * Called by the close button, by Escape and on submit. The card has no open state of its own, so
   * the parent has to remove it.
   */
  onClose: () => void;
}

/** Asks for the new text of a picture layer, which AI then redraws with it. */
export function InlineTextReplaceCard({ layer, className, onClose }: CardProps) {
  const session = useSession();
  const t = useTexts('image_node.text_panel');
  // Tests whether the key is there and not its value, so a progress of 0 or an empty text also
  // counts as running.
  const isReplacing = useEditorState((state) => layer.id in state.replacingProgress);
  // Kept only in the card, so the typed text is gone once the card is removed.
  const [replacement, setReplacement] = useState('');
  // Prefers the recognised text, then the layer's name, unless that is the general name for
  // results without text. A layer named "Sale" without recognised text gives "Sale"; one named
  // "提取结果" gives an empty string, and submitting stays disabled.
  const original = layer.detectedText || (layer.name !== plainResultName() && layer.name) || '';
  // Presses stop at the card, so handlers around it do not take them for a press on the layer.
  // Escape is ignored while an input method is composing, where it belongs to the unfinished
  // characters.
  return (
    <form
      className={clsx('image-float left-1/2 flex w-60 -translate-x-1/2 flex-col gap-2 p-2.5 pt-1.5', className)}
      onPointerDown={(press) => press.stopPropagation()}
      onKeyDown={(event) => event.key === 'Escape' && !isComposing(event) && onClose()}
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would reload the page.
        event.preventDefault();
        onClose();
        // The texts were captured by this render, so the task can go on after the card has gone.
        void handleReplaceStickerText(session, layer, original, replacement);
      }}
    >
      <header className="flex items-center gap-1.5 font-semibold">
        <WandSparkles size={13} className="text-accent" />
        {t('modify_text', '修改文字')}
        <IconButton className="-mr-1 ml-auto" label={t('close', '关闭')} onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <label className="flex items-center gap-2 text-xs whitespace-nowrap text-muted">
        {t('original_text', '原文字')}
        <input
          className="studio-input"
          disabled
          value={original}
          placeholder={t('original_placeholder', '未从接口中识别到原文字')}
        />
      </label>
      <label className="flex items-center gap-2 text-xs whitespace-nowrap text-muted">
        {t('replace_to', '替换为')}
        <input
          autoFocus
          className="studio-input"
          disabled={isReplacing}
          placeholder={t('replace_placeholder', '输入要更改的新文字')}
          value={replacement}
          onChange={(event) => setReplacement(event.target.value)}
        />
      </label>
      <StudioButton type="submit" variant="primary" disabled={isReplacing || !original.trim() || !replacement.trim()}>
        {isReplacing ? <LoaderCircle className="animate-spin" /> : <WandSparkles />}
        {isReplacing ? t('replacing', '生成替换中…') : t('confirm_replace', '确认替换')}
        {!isReplacing && <CreditBadge model={TEXT_REPLACE_MODEL_KEY} />}
      </StudioButton>
    </form>
  );
}
