import { PropertyRow } from '#studio/components/inspector/index.ts';

interface CheckRowProps {
  label: string;
  /** Beside the box; a click on it counts too. */
  text: string;
  help: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

export function CheckRow({ label, text, help, checked, onChange }: CheckRowProps) {
  return (
    <PropertyRow label={label} help={help}>
      <label className="inventory-choice">
        <input type="checkbox" checked={checked} onChange={(event) => onChange(event.target.checked)} />
        {text}
      </label>
    </PropertyRow>
  );
}
