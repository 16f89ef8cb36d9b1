// The one error type of the stores. Failures that the player is told of carry a code.

type StoreErrorCode =
  | 'identity-key-missing'
  | 'identity-key-invalid'
  | 'identity-key-unused'
  | 'identity-key-mismatch'
  | 'migration-unknown'
  | 'migration-missing'
  | 'pre-migration-copy'
  | 'database-gone'
  | 'foreign-file';

export class StoreError extends Error {
  override readonly name = 'StoreError';
  readonly code: StoreErrorCode | null;
  /** The values that the message contains, so that the application can word the code itself. */
  readonly params: Readonly<Record<string, string | number>>;

  constructor(
    message: string,
    code: StoreErrorCode | null = null,
    params: Record<string, string | number> = {},
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.code = code;
    this.params = params;
  }
}
