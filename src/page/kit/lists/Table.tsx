// The frame of every table: its columns give way where there is little room, and only what still does not fit scrolls sideways.
import { mark } from '@orvane/shared';
import { type ComponentProps, useLayoutEffect, useRef } from 'react';
import './Table.css';

export interface TableProps extends ComponentProps<'table'> {
  /** The accessible name, where no caption says it. */
  label?: string;
  /** The name by which styles and tools find this table. */
  name?: string;
}

/** Tells the styles whether the columns have to give way, and lets the keyboard scroll what is too wide even so. */
function fitColumns(frame: HTMLElement): void {
  // Asking what is far from the eye for its width would lay it out.
  if (!frame.checkVisibility({ contentVisibilityAuto: true })) return;
  const tooWide = () => frame.scrollWidth > frame.clientWidth;
  frame.removeAttribute('data-tight');
  if (tooWide()) frame.setAttribute('data-tight', '');
  if (tooWide()) frame.tabIndex = 0;
  else frame.removeAttribute('tabindex');
}

/** Plain rows and cells go inside. A cell of class `num` holds a figure; a row may carry `data-thin`. Its tips are a group. */
export function Table({ label, name, children, className = '', ...rest }: TableProps) {
  const frame = useRef<HTMLDivElement>(null);
  const room = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (frame.current) fitColumns(frame.current);
  });
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => frame.current && fitColumns(frame.current));
    if (room.current) observer.observe(room.current);
    return () => observer.disconnect();
  }, []);
  return (
    <div className="table-frame" ref={frame}>
      {/* As wide as the frame and without height: no change of the table changes it. */}
      <div ref={room} />
      <table
        {...rest}
        className={`table ${className}`}
        aria-label={label}
        data-tips=""
        {...(name !== undefined && mark('table', name))}
      >
        {children}
      </table>
    </div>
  );
}
