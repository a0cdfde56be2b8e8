/*
 * Draws a labelled property row with a checkbox in it. It keeps no state: the caller passes
 * checked and has to pass the new value after onChange.
 */
import { Checkbox } from '#studio/components/inputs/Checkbox.tsx';
import { PropertyRow } from '#studio/components/inspector/PropertyRow.tsx';

interface CheckRowProps {
  label: string;
  /** The text beside the box, which can be clicked too. */
  text: string;
  help: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

export function CheckRow({ label, text, help, checked, onChange }: CheckRowProps) {
  return (
    <PropertyRow label={label} help={help}>
      <Checkbox checked={checked} onChange={onChange}>
        {text}
      </Checkbox>
    </PropertyRow>
  );
}
