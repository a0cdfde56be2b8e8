/*
 * Draws a titled section with a six-line text field. The title is also the field's accessible
 * name; the other props go to the field unchanged.
 */
import { DebouncedTextField } from '#studio/components/inputs/DebouncedFields.tsx';
import { UnityComponent } from '#studio/components/inspector/UnityComponent.tsx';

interface DescriptionSectionProps {
  title: string;
  placeholder: string;
  value: string;
  onCommit: (description: string) => void;
}

export function DescriptionSection({ title, ...field }: DescriptionSectionProps) {
  return (
    <UnityComponent title={title}>
      <DebouncedTextField textarea rows={6} ariaLabel={title} {...field} />
    </UnityComponent>
  );
}
