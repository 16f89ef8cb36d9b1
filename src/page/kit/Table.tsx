// The frame of every table: it alone scrolls sideways when its columns need more room than there is.
import type { ComponentProps } from 'react';
import './Table.css';

export interface TableProps extends ComponentProps<'table'> {
  /** The accessible name, where no caption says it. */
  label?: string;
  /** The name by which styles and tools find this table. */
  name?: string;
}

/** A table that is wider than its frame can be scrolled by keyboard as well. */
function keepReachable(frame: HTMLElement | null) {
  if (frame === null) return;
  const observer = new ResizeObserver(() => {
    if (frame.scrollWidth > frame.clientWidth) frame.tabIndex = 0;
    else frame.removeAttribute('tabindex');
  });
  for (const element of [frame, ...frame.children]) observer.observe(element);
  return () => observer.disconnect();
}

/** Plain rows and cells go inside. A cell of class `num` holds a figure; a row may carry `data-thin`. Its tips are a group. */
export function Table({ label, name, children, className = '', ...rest }: TableProps) {
  return (
    <div className="table-frame" ref={keepReachable}>
      <table {...rest} className={`table ${className}`} aria-label={label} data-table={name} data-tips="">
        {children}
      </table>
    </div>
  );
}
