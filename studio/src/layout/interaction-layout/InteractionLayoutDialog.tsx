import { useEffect, useState } from 'react';
import type { PloqResources } from '#schema';
import { DialogWindow } from '#studio/components/dialog/DialogWindow.tsx';
import { ButtonAppearanceSection } from './ButtonAppearanceSection.tsx';
import { ContainerMenuSection } from './ContainerMenuSection.tsx';
import { createLayoutDraft, LayoutDraftContext, type LayoutPatch, useLayoutText } from './layoutDraft.ts';
import { LayoutPreviewCard } from './LayoutPreviewCard.tsx';

export interface InteractionLayoutDialogProps {
  /** The layout when the dialog opens. Later changes from elsewhere aren't shown. */
  layout: LayoutPatch;
  resources: PloqResources | null;
  onUpdate: (patch: LayoutPatch) => void;
  /** Tells which theme or branch is edited. */
  scopeLabel?: string;
  /** Styles the button of one branch, not a whole theme. */
  isBranchScope?: boolean;
  optionText?: string;
  onCancel: () => void;
}

/** The full editor of an option menu's layout. Changes need no confirmation, and closing the dialog keeps them. */
export function InteractionLayoutDialog(props: InteractionLayoutDialogProps) {
  const { layout, resources, onUpdate, scopeLabel, isBranchScope = false, optionText = '', onCancel } = props;
  const text = useLayoutText();
  const [draft] = useState(() => createLayoutDraft(layout, onUpdate));
  useEffect(() => draft.open(), [draft]);
  return (
    <DialogWindow
      title={
        <>
          {text('layout_dialog_title', '交互弹窗排版配置')}
          {scopeLabel && <span className="font-normal text-muted">{` · ${scopeLabel}`}</span>}
        </>
      }
      width={996}
      height="min(760px, 90vh)"
      bodyScroll={false}
      onClose={onCancel}
    >
      <LayoutDraftContext value={draft}>
        <div className="layout-dialog">
          <div className="layout-dialog-fields">
            <ButtonAppearanceSection resources={resources} />
            {!isBranchScope && <ContainerMenuSection />}
          </div>
          <LayoutPreviewCard resources={resources} branchText={isBranchScope ? optionText : undefined} />
        </div>
      </LayoutDraftContext>
    </DialogWindow>
  );
}
