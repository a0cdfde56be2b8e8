/*
 * Sets up the drawing tools: brush, shape or text, with their colour and size, plus undo, redo and
 * clear. The choices are written to the editor's state, and nothing is drawn here. Which options,
 * size field and hint appear follows from the active tool. The last line counts what has been
 * drawn or, while there is nothing, explains the tool.
 */
import {
  Circle,
  Diamond,
  Paintbrush,
  RectangleHorizontal,
  Redo2,
  Shapes,
  Square,
  Trash2,
  Triangle,
  Type,
  Undo2,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { SegmentedControl } from '#studio/components/inputs/choices.tsx';
import { RangeTrack } from '#studio/components/inputs/DebouncedFields.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { deleteLayer } from '../../core/layerEdits.ts';
import { type Drawing, type DrawShape, hasDrawing } from '../../layers/drawing.ts';
import { useEditor, useEditorState, useTexts } from '../context.ts';
import { Field, Swatches, Tile } from './controls.tsx';

const DRAW_PRESET_COLORS = ['#ff0000', '#00ff00', '#0000ff', '#ffff00', '#ff00ff', '#00ffff', '#ffffff', '#000000'];
/**
 * Used for the brush and for the outlines of shapes. The preview dots are 4 px wider than the size
 * they stand for, from 6 px for size 2 to 16 px for size 12, so the smallest can still be seen.
 */
const DRAW_PRESET_SIZES = [2, 4, 8, 12];

/**
 * Size, last part of the text key, and fallback label. The sizes have to lie within the range of 2
 * to 16 that the slider below the tiles offers.
 */
const TEXT_SIZE_PRESETS = [
  [3, 'small', '小'],
  [5, 'medium', '中'],
  [8, 'large', '大'],
  [12, 'xlarge', '特大'],
] as const;

const SHAPES = [
  { kind: 'rectangle', label: '矩形', icon: <RectangleHorizontal /> },
  { kind: 'square', label: '正方形', icon: <Square /> },
  { kind: 'triangle', label: '三角形', icon: <Triangle /> },
  { kind: 'diamond', label: '菱形', icon: <Diamond /> },
  { kind: 'ellipse', label: '椭圆', icon: <Circle className="scale-x-125" /> },
  { kind: 'circle', label: '圆形', icon: <Circle /> },
] as const;

/**
 * Indexed by the tool mode, so each mode needs an entry. An entry holds the text key and the
 * fallback.
 */
const HINTS = {
  brush: ['hint_brush_straight_line', '按住鼠标绘制，按住 Shift 绘制直线'],
  shape: ['hint_shape', '在图片上拖拽绘制形状'],
  text: ['hint_text', '点击图片放置文字'],
} as const;

/**
 * The names of the fields are those of the placeholders {paths}, {shapes} and {texts} in the
 * summary text, so they must be renamed together.
 */
export const countsOf = ({ drawPaths, drawShapes, drawTextLabels }: Drawing) => ({
  paths: drawPaths.length,
  shapes: drawShapes.length,
  texts: drawTextLabels.length,
});

export function DrawPanel() {
  const editor = useEditor();
  const t = useTexts('image_node.draw_panel');
  const tool = useEditorState((state) => state.toolMode);
  // Selects the edit as a whole and counts during rendering. `countsOf` returns a new object on
  // each call, so as a selector it would look like a change every time.
  const edit = useEditorState((state) => state.edit);
  // True while a text is pending or a path is being drawn. Neither has to be part of the edit yet,
  // so the clear button takes this into account besides `hasDrawing`.
  const isInProgress = useEditorState((state) => Boolean(state.pendingText ?? state.currentPath));
  const [hintKey, hint] = HINTS[tool];
  // Leaving the text tool drops a pending text in the same update as the tool change; choosing
  // text leaves it alone, since spreading `false` adds no field. The hooks called inside the
  // markup below stand outside the conditional branches and must stay there, so that each render
  // calls them in the same order.
  return (
    <>
      <SegmentedControl<typeof tool>
        value={tool}
        onChange={(toolMode) => editor.set({ toolMode, ...(toolMode !== 'text' && { pendingText: null }) })}
        options={[
          { value: 'brush', label: t('brush', '画笔'), icon: <Paintbrush /> },
          { value: 'shape', label: t('shape', '形状'), icon: <Shapes /> },
          { value: 'text', label: t('text', '文字'), icon: <Type /> },
        ]}
      />
      {tool === 'shape' && <ShapeOptions />}
      <Field label={t('color', '颜色')}>
        <Swatches
          colors={DRAW_PRESET_COLORS}
          value={useEditorState((state) => state.brushColor)}
          labelOf={(color) => t('pick_color_aria', '选择颜色 {color}', { color })}
          onPick={(brushColor) => editor.set({ brushColor })}
        />
      </Field>
      {tool === 'text' ? (
        <SizeField
          setting="textFontSize"
          label={t('text_size', '文字大小')}
          range={{ min: 2, max: 16 }}
          presets={TEXT_SIZE_PRESETS.map(([size, key, label]) => ({ size, look: t(`text_size_${key}`, label) }))}
        />
      ) : (
        <SizeField
          setting="brushSize"
          label={tool === 'shape' ? t('stroke_size', '线条粗细') : t('brush_size', '笔刷大小')}
          unit="px"
          range={{ min: 1, max: 32 }}
          presets={DRAW_PRESET_SIZES.map((size) => ({
            size,
            name: t('brush_size_aria', '笔刷 {size}px', { size }),
            look: <i className="rounded-full bg-current" style={{ width: size + 4, height: size + 4 }} />,
          }))}
        />
      )}
      <div className="grid grid-cols-3 gap-1.5">
        <StudioButton
          disabled={!useEditorState((state) => state.canUndoEdit)}
          onClick={() => editor.stepEditHistory('undo')}
        >
          <Undo2 />
          {t('undo', '撤销')}
        </StudioButton>
        <StudioButton
          disabled={!useEditorState((state) => state.canRedoEdit)}
          onClick={() => editor.stepEditHistory('redo')}
        >
          <Redo2 />
          {t('redo', '重做')}
        </StudioButton>
        <StudioButton
          title={t('clear_all_title', '清除全部画笔内容')}
          disabled={!hasDrawing(edit) && !isInProgress}
          onClick={() => deleteLayer(editor, 'draw')}
        >
          <Trash2 />
          {t('clear', '清除')}
        </StudioButton>
      </div>
      <p className="image-hint">
        {hasDrawing(edit)
          ? t('summary_with_shapes', '已添加 {paths} 条笔迹 / {shapes} 个形状 / {texts} 个文字', countsOf(edit))
          : t(hintKey, hint)}
      </p>
    </>
  );
}

/**
 * Mounted only while the shape tool is active. Kind and style are kept in the editor's state, so
 * they outlast a change of tool.
 */
function ShapeOptions() {
  const editor = useEditor();
  const t = useTexts('image_node.draw_panel');
  const chosen = useEditorState((state) => state.shapeKind);
  return (
    <Field label={t('shape_type', '形状')}>
      <div className="grid grid-cols-3 gap-1.5">
        {SHAPES.map(({ kind, label, icon }) => (
          <Tile
            key={kind}
            title={t(`shape_${kind}`, label)}
            isOn={kind === chosen}
            onClick={() => editor.set({ shapeKind: kind })}
          >
            {icon}
          </Tile>
        ))}
      </div>
      <SegmentedControl<DrawShape['style']>
        value={useEditorState((state) => state.shapeStyle)}
        onChange={(shapeStyle) => editor.set({ shapeStyle })}
        options={[
          { value: 'stroke', label: t('shape_stroke', '描边') },
          { value: 'fill', label: t('shape_fill', '实心') },
        ]}
      />
    </Field>
  );
}

/**
 * Describes a size control that offers presets and a slider for one setting.
 */
interface SizeFieldProps {
  /**
   * The field of the editor's state that is both read and written.
   */
  setting: 'brushSize' | 'textFontSize';
  label: string;
  unit?: string;
  range: { min: number; max: number };
  /**
   * `look` is what the tile shows. `name` is its accessible label, needed where the look is a mere
   * dot without text.
   */
  presets: { size: number; look: ReactNode; name?: string }[];
}

/**
 * Tiles and slider share one value. A size between the presets, such as a brush of 6 set by the
 * slider, leaves no tile lit.
 */
function SizeField({ setting, label, unit = '', range, presets }: SizeFieldProps) {
  const editor = useEditor();
  const value = useEditorState((state) => state[setting]);
  // The computed key lets one function serve both settings: with `brushSize`, choosing 8 sets {
  // brushSize: 8 } and leaves the text size alone.
  const choose = (size: number) => editor.set({ [setting]: size });
  return (
    <Field label={label} value={`${value}${unit}`}>
      <div className="grid grid-cols-4 gap-1.5">
        {presets.map(({ size, look, name }) => (
          <Tile key={size} aria-label={name} isOn={size === value} onClick={() => choose(size)}>
            {look}
          </Tile>
        ))}
      </div>
      <RangeTrack className="w-full flex-none" ariaLabel={label} {...range} value={value} onChange={choose} />
    </Field>
  );
}
