// The choice of how much to keep: everything, a number of days, or a number of the newest.
import { type FocusEvent, type MouseEvent, useState, type WheelEvent } from 'react';
import { Field, Radios, TextInput } from './controls.tsx';

export type KeepKind = 'keep-all' | 'keep-days' | 'keep-count';
export type NumberedKind = Exclude<KeepKind, 'keep-all'>;

interface KeptNumber {
  label: string;
  bounds: { min: number; max: number };
  /** Null while the field is empty. */
  value: number | null;
  placeholder?: string;
  /** Why the number was refused. The field is then shown whatever the player has chosen. */
  error?: string | null;
}

interface KeepChoiceProps {
  label: string;
  selected: KeepKind;
  words(kind: KeepKind): { label: string; help?: string };
  numbers: Readonly<Record<NumberedKind, KeptNumber>>;
  disabled?: boolean;
  onSelect(kind: KeepKind): void;
  /** Called at every change of a number; an empty field counts as 0. */
  onNumber(kind: NumberedKind, value: number): void;
  /** Called when the focus leaves the whole choice, not when it moves from one option to another. */
  onLeave?(): void;
}

const KINDS: readonly KeepKind[] = ['keep-all', 'keep-days', 'keep-count'];

export function KeepChoice(props: KeepChoiceProps) {
  const { label, selected, words, numbers, disabled = false, onSelect, onNumber, onLeave } = props;
  const numberOf = (kind: KeepKind) => {
    if (kind === 'keep-all') return undefined;
    const number = numbers[kind];
    if (kind !== selected && !number.error) return undefined;
    return <NumberField {...number} disabled={disabled} onChange={(value) => onNumber(kind, value)} />;
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only watches over the focus of what it holds
    <div
      onMouseDown={keepFocus}
      onBlur={(event) => {
        if (hasLeft(event)) onLeave?.();
      }}
    >
      <Radios
        label={label}
        selected={selected}
        disabled={disabled}
        onSelect={onSelect}
        options={KINDS.map((value) => ({ value, ...words(value), more: numberOf(value) }))}
      />
    </div>
  );
}

/** Keeps the focus in the number field when a label is clicked. Else a change of the option would call `onLeave`. */
function keepFocus(event: MouseEvent): void {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
}

function hasLeft({ currentTarget, relatedTarget }: FocusEvent): boolean {
  // A player who switches to another window may not have finished the number, such as "3" of "30".
  return !currentTarget.contains(relatedTarget) && !currentTarget.contains(document.activeElement);
}

/** Lets the mouse wheel scroll the page. The browser would change the number instead, unless the field is read-only. */
function leaveToPage({ currentTarget: field }: WheelEvent<HTMLInputElement>): void {
  field.readOnly = true;
  setTimeout(() => {
    field.readOnly = false;
  });
}

interface NumberFieldProps extends KeptNumber {
  disabled: boolean;
  onChange(value: number): void;
}

/** Keeps the typed text as long as it stands for the value: an empty field and a typed "0" both stand for 0. */
function NumberField(props: NumberFieldProps) {
  const { label, bounds, value, placeholder, error = null, disabled, onChange } = props;
  const [text, setText] = useState('');
  return (
    <Field label={label} inline error={error}>
      {(control) => (
        <TextInput
          {...control}
          {...bounds}
          type="number"
          disabled={disabled}
          placeholder={placeholder}
          value={Number(text) === value ? text : (value ?? '')}
          onWheel={leaveToPage}
          onChange={({ target }) => {
            setText(target.value);
            onChange(Number(target.value));
          }}
        />
      )}
    </Field>
  );
}
