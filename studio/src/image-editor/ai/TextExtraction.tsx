/** The part of the text tab that extracts text from the picture: its button and the results. */
import { Check, LoaderCircle, Plus, Trash2, WandSparkles } from 'lucide-react';
import { Banner } from '#studio/components/Banner.tsx';
import { onFirstClick } from '#studio/components/doubleClick.ts';
import { IconButton, StudioButton } from '#studio/components/StudioButton.tsx';
import { useEditorState, useSession, useTexts } from '../views/context.ts';
import { SafeImage } from '../views/SafeImage.tsx';
import { backgroundName, plainResultName } from './extractedLayers.ts';
import { CreditBadge } from './pricing.tsx';
import type { TextExtractImage } from './records.ts';
import { TEXT_EXTRACT_MODEL_KEY } from './textTasks.ts';
import { handleExtractText, isApplied, removeTextExtractImage, toggleTextExtractImage } from './textTools.ts';

/**
 * The button is not disabled during a run, so handleExtractText also receives clicks made then.
 * Only the look changes: a spinner and the progress replace the usual label, and the credit badge
 * goes, as it belongs to starting a new run.
 */
export function ExtractButton() {
  const session = useSession();
  const t = useTexts('image_node.text_panel');
  const { isRunning, progress } = useEditorState((state) => state.extraction);
  return (
    <StudioButton
      title={t('extract_hint', '识别原图文字，擦除后转为可编辑文字层')}
      onClick={() => handleExtractText(session)}
    >
      {isRunning ? <LoaderCircle className="animate-spin" /> : <WandSparkles />}
      {isRunning ? `${t('extracting', '提取中…')} ${progress}` : t('extract_text', 'AI 提取文字')}
      {!isRunning && <CreditBadge model={TEXT_EXTRACT_MODEL_KEY} />}
    </StudioButton>
  );
}

/**
 * Error and results are shown independently, so results still held remain usable beside an error.
 * The address is the key of each card, so it has to be unique in the list. Removing a result
 * leaves the other cards mounted, and only the numbers of those after it change.
 */
export function ExtractResults() {
  const t = useTexts('image_node.text_panel');
  const { error, results } = useEditorState((state) => state.extraction);
  return (
    <>
      {error && <Banner tone="err" text={error} />}
      {results.length > 0 && (
        <section className="flex flex-col gap-1.5 rounded-md border border-line p-2">
          <h3 className="font-semibold">{`${t('extract_results', '提取结果')} (${results.length})`}</h3>
          <p className="image-hint">{t('extract_results_hint', '点击添加到编辑器，再次点击移除')}</p>
          <div className="grid max-h-56 grid-cols-2 gap-1.5 overflow-y-auto">
            {results.map((result, position) => (
              <ResultCard key={result.url} result={result} position={position} />
            ))}
          </div>
        </section>
      )}
    </>
  );
}

/**
 * One button switches the result on and off in the picture, the other deletes the result itself.
 * They are siblings, because a button may not contain another, and a click on a nested one would
 * bubble up and toggle the result as well. The delete button is transparent until the card is
 * hovered or the button gets keyboard focus.
 */
function ResultCard({ result, position }: { result: TextExtractImage; position: number }) {
  const session = useSession();
  const t = useTexts('image_node.text_panel');
  // Derived from the layers of the current edit and not remembered in the card. A layer that
  // disappears in some other way, such as being deleted in the layer list, thus switches its card
  // off too.
  const isOn = useEditorState(({ edit }) => isApplied(edit.stickerLayers, result));
  // The result's own text comes first. Without text, only a first result that also has no box is
  // called the background, which is the same test that opens isBackground. The rest get the
  // general name with their number: the third result reads "3. 提取结果 3". Positions count from 0, so
  // 1 is added for display.
  const label =
    result.text || (position === 0 && !result.box ? backgroundName() : `${plainResultName()} ${position + 1}`);
  return (
    <div className="image-row group relative min-w-0" aria-current={isOn}>
      <button
        type="button"
        className="flex w-full flex-col gap-1"
        title={isOn ? t('extract_remove', '从编辑器移除') : t('extract_add', '添加到编辑器')}
        aria-pressed={isOn}
        onClick={() => toggleTextExtractImage(session, result)}
      >
        <SafeImage
          className="image-checkerboard h-14 w-full rounded-sm object-contain"
          loading="lazy"
          src={result.url}
        />
        <span className="flex w-full items-center justify-between gap-1 text-xs">
          <span className="truncate">{`${position + 1}. ${label}`}</span>
          {isOn ? (
            <Check size={12} className="flex-none text-accent" />
          ) : (
            <Plus size={12} className="flex-none text-muted" />
          )}
        </span>
      </button>
      <IconButton
        className="absolute top-1 right-1 bg-app/80 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
        label={t('extract_delete', '彻底删除该结果')}
        onClick={onFirstClick(() => removeTextExtractImage(session, result))}
      >
        <Trash2 />
      </IconButton>
    </div>
  );
}
