/*
 * Draws the icon of a sticker's type, hidden from screen readers. The Record type forces each type
 * to have a glyph; "video" and "pag" share one.
 */
import { Film, Gauge, Hash, Image, LayoutTemplate, type LucideIcon, Pentagon, Sparkles, Type, Zap } from 'lucide-react';
import type { StageEntityType } from '#schema';

const GLYPHS: Readonly<Record<StageEntityType, LucideIcon>> = {
  button: Type,
  image: Image,
  video: Film,
  pag: Film,
  lottie: Sparkles,
  polygon: Pentagon,
  qte: Zap,
  counter: Hash,
  canvas: LayoutTemplate,
  progress: Gauge,
};

export function StageEntityIcon({ type, size }: { type: StageEntityType; size: number }) {
  const Glyph = GLYPHS[type];
  return <Glyph size={size} aria-hidden data-stage-entity-icon={type} />;
}
