/*
 * Binds the pane to the open work: it shows the current snapshot and turns each callback into an
 * edit of the whole work.
 */
import { useOpenWork, useShownWork } from '#studio/state/document/openWork.ts';
import { withoutProp, withoutVariable } from '#studio/state/document/variableDeletion.ts';
import { withFields } from '#studio/state/edits/records.ts';
import { setView, useView } from '#studio/state/view/viewState.ts';
import { VariablesAndPropsPane } from './VariablesAndPropsPane.tsx';

/**
 * Defined outside the component to stay the same function between renders, so the pane's effect
 * does not run again because of it.
 */
const consumePaneRequest = () => setView({ forcePaneTab: null });

export function VariablesPanel() {
  const { edit } = useOpenWork();
  // May also name a tab of another pane; such a request is neither passed on nor cleared here.
  const paneTab = useView((view) => view.forcePaneTab);
  return (
    <VariablesAndPropsPane
      snapshot={useShownWork()}
      onUpdateVariables={(change, meta) =>
        edit((work) => withFields(work, { variables: change(work.variables) }), meta)
      }
      onDeleteVariableCascade={(name) => edit((work) => withoutVariable(work, name))}
      onDeletePropCascade={(id) => edit((work) => withoutProp(work, id))}
      forceSubTab={paneTab === 'items' || paneTab === 'variables' ? paneTab : undefined}
      onForceSubTabConsumed={consumePaneRequest}
    />
  );
}
