// What a player presses, switches, chooses from and types into.
import type { SideName } from '@orvane/shared';
import { type ComponentProps, type ReactNode, useId } from 'react';
import './controls.css';

interface ButtonProps extends Omit<ComponentProps<'button'>, 'type'> {
  /**
   * `main`: the screen's most important action. `danger`: what cannot be undone. `text`: a button inside text.
   * `row`: opens its table row, and is pressed by a click anywhere in the row; mark the row with `data-opens`.
   */
  look?: 'plain' | 'main' | 'danger' | 'text' | 'row';
  type?: 'button' | 'submit';
  small?: boolean;
}

/** A disabled button keeps the focus, so that players who use the keyboard do not lose their place. */
export function Button(props: ButtonProps) {
  const { look = 'plain', type = 'button', small, disabled, onClick, className = '', ...rest } = props;
  return (
    <button
      {...rest}
      type={type}
      aria-disabled={disabled || undefined}
      onClick={disabled ? (event) => event.preventDefault() : onClick}
      className={`button ${className}`}
      data-look={look}
      data-small={small || undefined}
    />
  );
}

interface CheckProps {
  checked: boolean;
  onChange(checked: boolean): void;
  children: ReactNode;
  /** An explanation in small letters below the label. */
  help?: ReactNode;
  disabled?: boolean;
}

/** A checkbox with its label. Like `Button`, it keeps the focus while it is disabled. */
export function Check({ checked, onChange, children, help, disabled }: CheckProps) {
  const helpId = useId();
  return (
    <div className="option">
      <label>
        <input
          type="checkbox"
          checked={checked}
          aria-disabled={disabled || undefined}
          aria-describedby={help === undefined ? undefined : helpId}
          onChange={(event) => disabled || onChange(event.target.checked)}
        />
        <span>{children}</span>
      </label>
      {help !== undefined && (
        <p id={helpId} className="help">
          {help}
        </p>
      )}
    </div>
  );
}

interface RadiosProps<K extends string> {
  /** The accessible name of the group. */
  label: string;
  options: readonly {
    value: K;
    label: ReactNode;
    help?: ReactNode;
    /** Further controls that belong to this option. */
    more?: ReactNode;
  }[];
  selected: K;
  onSelect(value: NoInfer<K>): void;
  disabled?: boolean;
}

/** Radio buttons, each with an explanation. */
export function Radios<K extends string>({ label, options, selected, onSelect, disabled }: RadiosProps<K>) {
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className="options">
      {options.map(({ value, label: words, help, more }) => (
        <div key={value} className="option">
          <label>
            <input
              type="radio"
              name={name}
              checked={value === selected}
              aria-disabled={disabled || undefined}
              aria-describedby={help === undefined ? undefined : `${name}-${value}`}
              onChange={() => disabled || onSelect(value)}
            />
            <span>{words}</span>
          </label>
          {help !== undefined && (
            <p id={`${name}-${value}`} className="help">
              {help}
            </p>
          )}
          {more && <div className="option__more">{more}</div>}
        </div>
      ))}
    </div>
  );
}

interface SwitchProps<K extends string> {
  /** The accessible name of the row. */
  label: string;
  options: readonly { value: K; label: string; side?: SideName }[];
  selected: K;
  onSelect(value: NoInfer<K>): void;
}

/** Buttons side by side that choose between a few views of the same thing. */
export function Switch<K extends string>({ label, options, selected, onSelect }: SwitchProps<K>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset does not lay out as a row
    <div role="group" aria-label={label} className="switch">
      {options.map(({ value, label: words, side }) => (
        <button
          key={value}
          type="button"
          className="steady"
          aria-pressed={value === selected}
          data-label={words}
          data-side={side}
          onClick={() => onSelect(value)}
        >
          {words}
        </button>
      ))}
    </div>
  );
}

interface FieldProps {
  label: ReactNode;
  help?: ReactNode;
  /** Why the value was refused. */
  error?: string | null;
  /** Puts the label beside the control instead of above it. */
  inline?: boolean;
  /** Draws the control. The argument has the attributes that tie it to its label, help and error. */
  children(control: {
    id: string;
    'aria-describedby': string | undefined;
    'aria-invalid': boolean | undefined;
  }): ReactNode;
}

/** A control with its label, help and error message. */
export function Field({ label, help, error = null, inline, children }: FieldProps) {
  const id = useId();
  const described = [help !== undefined && `${id}-help`, error !== null && `${id}-error`].filter(Boolean);
  return (
    <div className="field" data-inline={inline || undefined}>
      <label htmlFor={id}>{label}</label>
      {children({
        id,
        'aria-describedby': described.length > 0 ? described.join(' ') : undefined,
        'aria-invalid': error !== null || undefined,
      })}
      {error !== null && (
        <p id={`${id}-error`} className="field__error">
          {error}
        </p>
      )}
      {help !== undefined && (
        <p id={`${id}-help`} className="help">
          {help}
        </p>
      )}
    </div>
  );
}

/** A field for one line of text, or for a number with `type="number"`. */
export function TextInput({ className = '', ...rest }: ComponentProps<'input'>) {
  return <input type="text" {...rest} className={`input ${className}`} />;
}

export function TextArea(props: ComponentProps<'textarea'>) {
  return <textarea {...props} className="input" />;
}

export function Select(props: ComponentProps<'select'>) {
  return <select {...props} className="input select" />;
}

interface SliderProps {
  value: number;
  max: number;
  onChange(value: number): void;
  'aria-label': string;
}

/** A slider from 0 to `max`. */
export function Slider({ value, max, onChange, 'aria-label': label }: SliderProps) {
  return (
    <input
      type="range"
      aria-label={label}
      className="slider"
      max={max}
      value={value}
      style={{ '--value': max === 0 ? 0 : value / max }}
      onChange={(event) => onChange(event.target.valueAsNumber)}
    />
  );
}
