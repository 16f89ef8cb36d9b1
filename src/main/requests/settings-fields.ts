// The settings that the player types: their refusals have the player's words.
import { coded, type MessageKey, type RetentionPolicy, SETTINGS_BOUNDS } from '@orvane/shared';
import { isFeedAddress } from '../settings/feed-address.ts';
import { isWithin, oneOf, type Reader, record, refuse } from './fields.ts';
import { IpcValidationError } from './invalid-request.ts';

function inBounds(key: MessageKey, bounds: { min: number; max: number }): Reader<number> {
  return (value, name) => {
    if (isWithin(value, bounds)) return value;
    if (typeof value !== 'number') refuse(`${name} must be a number`);
    throw new IpcValidationError(`${name} is out of range`, coded(key, bounds));
  };
}

const { retentionDays, retentionCount, feedUrlLength } = SETTINGS_BOUNDS;

export const evidenceRetention: Reader<RetentionPolicy> = record({
  mode: oneOf(['keep-all', 'keep-days', 'keep-count']),
  days: inBounds('error.settings.retention-days', retentionDays),
  count: inBounds('error.settings.retention-count', retentionCount),
});

export const updateFeedUrl: Reader<string> = (value, name) => {
  if (typeof value !== 'string') refuse(`${name} must be a text or null`);
  if (value.length > feedUrlLength.max)
    throw new IpcValidationError(
      `${name} is too long`,
      coded('error.settings.feed-url-length', feedUrlLength),
    );
  if (!isFeedAddress(value))
    throw new IpcValidationError(`${name} is no feed address`, coded('error.settings.feed-url'));
  return value;
};
