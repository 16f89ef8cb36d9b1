// The lines that tell which effects a step put on units, took off or failed to.
import { formatList } from '../../kit/formatters.ts';
import { Icon } from '../../kit/layout.tsx';
import { dim } from '../../kit/message-tags.ts';
import { rich, t } from '../../kit/messages.tsx';
import { gameText } from '../../kit/terms.ts';
import { tipProps } from '../../kit/tips.ts';
import { n } from '../figures.ts';
import { type BattleNames, buffTone, catalogNamed } from '../names.ts';
import type { EventGroup } from './events.ts';

/** The effect events that have their own message. */
const EVENT_KINDS = ['ADD', 'DELETE', 'RESIST', 'IMMUNE', 'IMPOSSIBLE', 'EVADE', 'DAMAGE_BREAK'] as const;

/**
 * Narrows `event` to the listed names, so that `battle.event.${event}` is built only from them;
 * another event gets the general message with its raw name. The cast lets `includes` take a plain
 * string.
 */
const isNamedEvent = (event: string): event is (typeof EVENT_KINDS)[number] =>
  (EVENT_KINDS as readonly string[]).includes(event);

export function EventLine({ group, names }: { group: EventGroup; names: BattleNames }) {
  const { event, buffId, life, level } = group;
  // Only these two changed what the unit carries. After any other event, such as RESIST, the name
  // is struck through.
  const took = event === 'ADD' || event === 'DELETE';
  const params = {
    buff: <BuffName buffId={buffId} names={names} level={level} struck={!took} />,
    units: <EventUnits group={group} names={names} />,
  };
  // An added effect with `life` 2 tells its 2 turns. With `life` 0, or if the effect is infinite,
  // the plain ADD message is used, which gets no number of turns.
  const lasts = event === 'ADD' && life > 0 && !names.buff(buffId).infinite;
  return (
    <li className="step-detail">
      <span>
        {lasts
          ? rich('battle.event.ADD.lasting', { ...params, turns: life }, { dim })
          : isNamedEvent(event)
            ? rich(`battle.event.${event}`, params, { dim })
            : rich('battle.event.other', { ...params, event }, { dim })}
      </span>
    </li>
  );
}

function EventUnits({ group, names }: { group: EventGroup; names: BattleNames }) {
  const { units } = group;
  // One mark covers the whole list, so a single name from outside the catalog leaves all of them
  // unmarked.
  const isGameText = units.every(({ unitId }) => catalogNamed(unitId, names));
  return (
    <span {...(isGameText && gameText())}>
      {formatList(
        units.map(({ unitId, count }) => {
          const unit = names.unitName(unitId);
          return count > 1 ? t('battle.event.unitTimes', { unit, count: n(count) }) : unit;
        }),
        'plain',
      )}
    </span>
  );
}

interface BuffNameProps {
  buffId: number;
  names: BattleNames;
  level?: number;
  /** Strikes the name through, for an effect that was resisted or failed otherwise. */
  struck?: boolean;
}

/**
 * At level 0, also the default, the title stands without a level. `struck` mutes the tone of the
 * name only: the tip still gets its tone from `positive`, so it tells whether the effect would
 * have helped or harmed.
 */
export function BuffName({ buffId, names, level = 0, struck = false }: BuffNameProps) {
  const { positive, icon, name, desc } = names.buff(buffId);
  const title = names.buffName(buffId);
  const tone = positive === null ? 'mute' : positive ? 'live' : 'defeat';
  return (
    <span className="step-buff">
      <Icon className="step-buff__icon" src={icon} />
      <span
        className="tone"
        data-tone={struck ? 'mute' : tone}
        data-struck={struck || undefined}
        {...(name !== null && gameText())}
        {...tipProps({ title, body: desc, tone: buffTone(positive) })}
      >
        {level > 0 ? t('battle.buff.level', { name: title, level: String(level) }) : title}
      </span>
    </span>
  );
}
