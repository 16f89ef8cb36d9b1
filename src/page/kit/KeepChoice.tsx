// For how long something is kept: all of it, for a number of days, or only the newest.
import { type FocusEvent, type MouseEvent, useState, type WheelEvent } from 'react';
import { Field, Radios, TextInput } from './controls.tsx';

export type KeepKind = 'keep-all' | 'keep-days' | 'keep-count';
export type NumberedKind = Exclude<KeepKind, 'keep-all'>;

interface KeptNumber {
  label: string;
  bounds: { min: number; max: number };
  /** Null while none was given. */
  value: number | null;
  placeholder?: string;
  /** Why it was refused: the player then sees it under whichever choice. */
  error?: string | null;
}

interface KeepChoiceProps {
  label: string;
  selected: KeepKind;
  words(kind: KeepKind): { label: string; help?: string };
  numbers: Readonly<Record<NumberedKind, KeptNumber>>;
  disabled?: boolean;
  onSelect(kind: KeepKind): void;
  /** Each number while it is typed; an empty field counts as 0. */
  onNumber(kind: NumberedKind, value: number): void;
  /** The player is done: the focus has left all of this, and not only a number for another choice. */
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

/** Words take no focus: a press on those of another choice would take it from the number, as if that were done. */
function keepFocus(event: MouseEvent): void {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
}

function hasLeft({ currentTarget, relatedTarget }: FocusEvent): boolean {
  // When the whole window loses the focus, the field keeps it: "3" may be on its way to "30".
  return !currentTarget.contains(relatedTarget) && !currentTarget.contains(document.activeElement);
}

/** The browser counts a number up or down by the wheel that was to scroll the page, but never one that is read only. */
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

/** Keeps the text as it is typed for as long as it means the value. */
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
