/** The parts of the inspector that extensions get as one global object. */
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';
import { StudioButton } from '#studio/components/StudioButton.tsx';
import { CascadingPropertyPipe } from '#studio/layout/inspector/inheritance.ts';
import { InheritableSection } from '#studio/layout/inspector/InheritableSection.tsx';
import { InspectorSchemaRenderer } from '#studio/layout/inspector/InspectorSchemaRenderer.tsx';
import { PropertyControlDispatcher } from '#studio/layout/inspector/PropertyControlDispatcher.tsx';

/**
 * The loader in extensions.ts hands this object to the extension host as `ui`, so extension code
 * reaches the parts by these property names. Renaming or dropping a key therefore changes what
 * extensions see, even when the studio itself still compiles.
 */
export const inspectorKit = {
  InspectorSchemaRenderer,
  InheritableSection,
  PropertyControlDispatcher,
  PropertyRow,
  UnityComponent,
  CascadingPropertyPipe,
  StudioButton,
};
