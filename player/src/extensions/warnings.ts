import type { ExtensionPlan, ExtensionPlanDiagnostic } from '#core';
import type { Work } from '../host/work.ts';
import { controlIdOf, listViews } from './placing.ts';
import { surfaceOf } from './surfaces.ts';

/** Tells the console which extensions and views of a work don't run as the work asks, and why. */
export function warnAboutExtensions({ plan }: Work): void {
  for (const { message } of [...plan.diagnostics, ...listLostClaims(plan)]) console.warn(message);
}

/** Views that claim the start page or a surface which an earlier view has already. */
function listLostClaims(plan: ExtensionPlan): ExtensionPlanDiagnostic[] {
  const owners = new Map<string, string>();
  return listViews(plan).flatMap((placed) => {
    const surface = surfaceOf(placed);
    const place = placed.view.slot === 'entry' ? '开始页' : surface && `页面「${surface.id}」`;
    if (!place) return [];
    const claimant = controlIdOf(placed);
    const owner = owners.get(place) ?? claimant;
    owners.set(place, owner);
    if (owner === claimant) return [];
    const message = `${place}已由 ${owner} 提供，${claimant} 不生效`;
    return [{ code: 'RUNTIME_SLOT_CONFLICT', severity: 'warning', extensionId: placed.extension.id, message }];
  });
}
