// The frame of every table. If the columns do not fit, they get tighter. Only then does the table scroll sideways.
import { type ComponentProps, useLayoutEffect, useRef } from 'react';
import './Table.css';

export interface TableProps extends ComponentProps<'table'> {
  /** The accessible name, if the table has no caption. */
  label?: string;
  /** The name by which styles and tools find this table. */
  name?: string;
}

/** Marks a table that does not fit as tight. If it is still too wide, the keyboard can reach and scroll it. */
function fitColumns(frame: HTMLElement): void {
  // A table far from the view is not laid out yet, and to ask for its width would do so.
  if (!frame.checkVisibility({ contentVisibilityAuto: true })) return;
  const tooWide = () => frame.scrollWidth > frame.clientWidth;
  frame.removeAttribute('data-tight');
  if (tooWide()) frame.setAttribute('data-tight', '');
  if (tooWide()) frame.tabIndex = 0;
  else frame.removeAttribute('tabindex');
}

/** Put plain rows and cells inside. Cells with a figure have the class `num`, rows with few matches `data-thin`. */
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
      {/* An empty element as wide as the frame. It is observed, as its size never changes with the table's content. */}
      <div ref={room} />
      <table {...rest} className={`table ${className}`} aria-label={label} data-tips="" data-table={name}>
        {children}
      </table>
    </div>
  );
}
