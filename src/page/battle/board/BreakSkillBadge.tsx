// A team's Break Skill on the board: how far its points are, and whether it cools down or is ready.
import type { BreakSkillBoard, BreakSkillInfo } from '@orvane/shared';
import { breakSkillLevel } from '../../kit/labels.ts';
import { Icon } from '../../kit/layout.tsx';
import { rich, t } from '../../kit/messages.tsx';
import { gameText } from '../../kit/terms.ts';
import { type TipContent, tipProps, tipText } from '../../kit/tips.ts';
import { breakSkillName } from '../names.ts';

interface BreakSkillBadgeProps {
  info: BreakSkillInfo;
  /** Null until a packet has told the Break Skill's state. */
  state: BreakSkillBoard | null;
  /**
   * Only sets the data-acting attribute. False is turned into undefined there, so that React
   * leaves the attribute out.
   */
  acting: boolean;
}

/**
 * A screen reader meets the badge as one image and does not read the text inside it, so the
 * aria-label carries the whole tip. With a null state, the icon, the name and the tip remain, and
 * the marks and chips are left out.
 */
export function BreakSkillBadge({ info, state, acting }: BreakSkillBadgeProps) {
  const { breakPoints, icon, name } = info;
  // badgeTip works out the same standing from the same arguments, so the chips and the tip agree.
  const { points, cooldown, isReady } = standing(info, state);
  const tip = badgeTip(info, state);
  const deployed = state?.domain ?? null;
  return (
    <span
      className="break-skill"
      data-acting={acting || undefined}
      role="img"
      aria-label={tipText(tip)}
      {...tipProps(tip)}
    >
      <Icon className="break-skill__icon" src={icon} />
      <span className="break-skill__name" {...(name !== null && gameText())}>
        {breakSkillName(info)}
      </span>
      {state !== null && (
        <span className="break-points">
          {Array.from({ length: breakPoints }, (_, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a mark is nothing but its place
            <i key={at} data-on={at < points || undefined} />
          ))}
        </span>
      )}
      {isReady && (
        <span className="tone strong" data-tone="live">
          {t('board.breakSkill.ready')}
        </span>
      )}
      {cooldown > 0 && <span className="mute">{t('board.breakSkill.cooldownChip', { n: cooldown })}</span>}
      {deployed !== null && (
        <span className="break-skill__domain">
          {rich('board.breakSkill.domainChip', {
            domain: <span {...(deployed.name !== null && gameText())}>{domainName(deployed)}</span>,
            n: deployed.turnsLeft,
          })}
        </span>
      )}
    </span>
  );
}

/**
 * Holds the points between 0 and breakPoints, as each mark is lit by comparing its place with
 * them. If 5 are needed, a sent 7 gives 5 and a sent -1 gives 0.
 */
function standing({ breakPoints }: BreakSkillInfo, state: BreakSkillBoard | null) {
  // An unknown state counts as not ready, and its cooldown of 0 keeps the cooldown chip away.
  if (state === null) return { points: 0, cooldown: 0, isReady: false };
  const { cooldown } = state;
  // The points come from the server, the number that a use needs from the catalog. They may not match.
  const points = Math.max(0, Math.min(breakPoints, state.points));
  // Compares the limited points, so a surplus still counts as full: 7 sent of 5 needed is ready at
  // cooldown 0, but not at cooldown 2.
  return { points, cooldown, isReady: cooldown <= 0 && points === breakPoints };
}

/**
 * Only a null name gives way to the text with the number. The chip makes the same test before it
 * marks the text with gameText, so the fallback stays unmarked.
 */
function domainName({ id, name }: { id: number | null; name: string | null }): string {
  return name ?? t('board.breakSkill.domainUnnamed', { id: String(id) });
}

/**
 * Lines of meta that do not apply become false in their place, which keeps the order fixed. A
 * running cooldown is told before readiness, even when all points are there.
 */
function badgeTip(info: BreakSkillInfo, state: BreakSkillBoard | null): TipContent {
  const { breakPoints, level, maxLevel, desc, domain } = info;
  const { points, cooldown, isReady } = standing(info, state);
  const deployed = state?.domain ?? null;
  const rules = t('board.breakSkill.rules.tip', { points: breakPoints, cooldown: info.cooldown });
  // The filter drops a missing or empty description before the join, so that no blank paragraph is
  // left in the body. The rules are put last.
  return {
    title: breakSkillName(info),
    meta: [
      state === null
        ? t('board.breakSkill.notStated')
        : t('board.breakSkill.points', { points, needed: breakPoints }),
      state !== null &&
        (cooldown > 0
          ? t('board.breakSkill.cooldown', { n: cooldown })
          : t(isReady ? 'board.breakSkill.readyToUse' : 'board.breakSkill.waits')),
      deployed !== null &&
        t('board.breakSkill.domainDeployed', { n: deployed.turnsLeft, domain: domainName(deployed) }),
      state !== null && state.uses > 0 && t('board.breakSkill.used', { n: state.uses }),
      breakSkillLevel(level, maxLevel),
    ],
    body: [desc, domain && domainText(domain), rules].filter(Boolean).join('\n\n'),
  };
}

/** The domain's name or number, its length and its description; only the description if one of the others is missing. */
function domainText(domain: NonNullable<BreakSkillInfo['domain']>): string | null {
  const { id, name, desc, turns } = domain;
  // The length is compared with null, so a length of 0 still gets the full text.
  if (turns === null || (id === null && name === null)) return desc;
  const figures = { domain: domainName(domain), n: turns };
  return desc
    ? t('board.breakSkill.domainDesc.tip', { ...figures, desc })
    : t('board.breakSkill.domain.tip', figures);
}
