// Words why a stat sheet, a rotation penalty or a gear readout shows no figures, as messages that the page can translate.
// By its type, a reason may lack the tier or the code that its words need. None does so far; it would stay English.
import { type CodedMessage, coded } from '@orvane/shared';
import { type GearDamageReadout, holdCode, ROTATION_BAN_MAX_LEVEL, type RotationLayer } from '@orvane/stats';

/** A hold that this build does not know is shown as it stands. */
export function holdMessage(issue: string): CodedMessage {
  const hold = holdCode(issue);
  if (hold === null) return coded('sheet.hold.unknown.issue', { issue });
  if (hold.code === 'unsupported-contribution') {
    return coded('sheet.hold.unsupported-contribution.issue', { key: hold.key });
  }
  return coded(`sheet.hold.${hold.code}.issue`);
}

/** What would release the hold. */
export function releaseMessage(issue: string): CodedMessage {
  const hold = holdCode(issue);
  return hold === null ? coded('sheet.release.unknown') : coded(`sheet.hold.${hold.code}.release`);
}

/** Why the rotation penalty does not apply; null when it does. */
export function rotationReason({ code, level, tier, reason }: RotationLayer): CodedMessage | null {
  switch (code) {
    case 'applies':
      return null;
    case 'level-out-of-range':
      return coded('sheet.rotation.level-out-of-range', {
        level: `${level}`,
        max: `${ROTATION_BAN_MAX_LEVEL}`,
      });
    case 'below-tier':
      return tier === null
        ? coded('sheet.unexpected', { detail: reason })
        : coded('sheet.rotation.below-tier', { tier: tier.tier });
    default:
      return coded(`sheet.rotation.${code}`);
  }
}

/** Why the gear could not be valued; null when it was. */
export function readoutReason(readout: GearDamageReadout): CodedMessage | null {
  const { unavailable, unavailableCode: code, hold } = readout;
  if (code === null) return unavailable === null ? null : coded('sheet.unexpected', { detail: unavailable });
  if (code !== 'sheet-held') return coded(`sheet.readout.${code}`);
  return hold === null
    ? coded('sheet.readout.sheet-held-silent')
    : coded('sheet.readout.sheet-held', { hold: holdMessage(hold) });
}
