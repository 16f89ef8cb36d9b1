// The control below a list that has older rows to show.
import { Button } from '../controls.tsx';
import { Notice } from '../layout.tsx';
import { t } from '../messages.tsx';
import { goToNewRows } from './new-rows.ts';
import type { OlderRowsState } from './paged-rows.ts';

interface OlderRowsProps extends OlderRowsState {
  label: string;
  failed(error: string): string;
}

/**
 * A null `show` disables the button but leaves it in place, and an error appears above it without
 * replacing it.
 */
export function OlderRows({ loading, error, show, label, failed }: OlderRowsProps) {
  return (
    <div className="older-rows">
      {error !== null && <Notice tone="error">{failed(error)}</Notice>}
      <Button
        disabled={show === null}
        onClick={(event) => {
          // Has to come first: it notes the last control before the button and starts watching the
          // pane before older rows arrive.
          goToNewRows(event);
          show?.();
        }}
      >
        {loading ? t('common.loading') : label}
      </Button>
    </div>
  );
}
