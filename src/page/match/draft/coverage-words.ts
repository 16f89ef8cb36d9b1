// Which team needs the fielded units meet, and how surely, in words.
import type {
  CapabilityFacts,
  CoverageNeed,
  CoverageProvider,
  DraftCoverage,
  StatusRef,
  UnitForm,
} from '@orvane/shared';
import { formatInteger, formatList, formatPercentValue, joinSentences } from '../../kit/formatters.ts';
import { type SideRef, sideSelect, unitLabel } from '../../kit/labels.ts';
import { POINT } from '../../kit/line-ends.ts';
import { has, t } from '../../kit/messages.tsx';
import { ELEMENT_TERM, gameTermOf, SKILL_SLOT_TERM, termParam } from '../../kit/terms.ts';
import type { TipContent } from '../../kit/tips.ts';

/**
 * Builds the texts about a side's draft coverage: tips for covered, form-dependent and lacking
 * needs, a note with the counts, and a line for a banned unit. Tips for met needs go through
 * providerLine, which joins what capFacts and capCaveats collect and adds the form last. Names
 * fall back step by step to the raw code, so data without a message still shows something. The
 * test in isDependable serves both the caveat in coveredTip and the count in coverageNote, so the
 * two agree. Nothing here keeps state.
 */
export type CoveredNeed = DraftCoverage['covered'][number];
type Removed = NonNullable<DraftCoverage['removed']>;

/** The needs for which `count` is the number of removed effects. For others it is a number of turns. */
const REMOVES_COUNT: ReadonlySet<string> = new Set(['cleanse', 'dispel']);

/** Whether a unit surely had the effect. If it has it in one form only, it may have fought in the other one. */
function creditsDependably({ dependable, form }: CoverageProvider): boolean {
  return dependable && form === null;
}

/**
 * One provider that passes is enough: an undependable one beside a dependable one does no harm. An
 * empty `by` gives false.
 */
export function isDependable({ by }: CoveredNeed): boolean {
  return by.some(creditsDependably);
}

/**
 * A name equal to the key counts as no name. Then the message for the key is tried, and the key
 * itself comes last.
 */
export function needName({ name, key }: CoverageNeed): string {
  if (name !== key) return name;
  const own = `match.need.${key}`;
  return has(own) ? t(own) : key;
}

export function groupWord(group: string): string {
  const key = `match.coverage.group.${group}`;
  return has(key) ? t(key) : group;
}

function needTitle(need: CoverageNeed): string {
  return t('match.coverage.need', { need: needName(need), group: groupWord(need.group) });
}

/**
 * Unlike groupWord and pickWord this has no fallback, so a new UnitForm value needs its own
 * message.
 */
function formWord(form: UnitForm): string {
  return t(`match.coverage.form.${form}`);
}

function pickWord(pick: string): string {
  const key = `coverage.pick.${pick}`;
  return has(key) ? t(key) : pick;
}

/**
 * A code with a game term becomes a term parameter for the message; a code without one goes in as
 * it is.
 */
const termOr = (terms: Readonly<Record<string, string>>, code: string) => {
  const id = gameTermOf(terms, code);
  return id === null ? code : termParam(id);
};

function slotParam(slot: string): string {
  return termOr(SKILL_SLOT_TERM, slot);
}

function elementParam(element: string): string {
  return termOr(ELEMENT_TERM, element);
}

function statusName({ id, name }: StatusRef): string {
  return name ?? id;
}

/** What an effect does: to whom, how much and for how long. */
function capFacts(cap: CapabilityFacts, need: CoverageNeed): string[] {
  const { wide, pick, pct, all, count, turns, cooldown, via } = cap;
  const facts: string[] = [];
  // A wide effect hides its `pick`, as only one of the two can say whom it reaches. The side of
  // the need decides between the words for allies and for enemies.
  if (wide) facts.push(t(need.side === 'ally' ? 'coverage.wide.ally' : 'coverage.wide.enemy'));
  else if (pick !== null) facts.push(pickWord(pick));
  // The numbers here are tested against null, not for truth, so a 0 still gets its words.
  if (pct !== null) facts.push(formatPercentValue(pct, { maxDecimals: 3, sign: 'always' }));
  // `all` wins over `count`. Otherwise the key of the need decides what the number means: a count
  // of 2 reads as two removed effects for 'dispel', but as turns for a key outside REMOVES_COUNT.
  if (all) facts.push(t('coverage.removesAll'));
  else if (count !== null)
    facts.push(t(REMOVES_COUNT.has(need.key) ? 'coverage.removes' : 'coverage.turnsPlus', { n: count }));
  if (turns !== null) facts.push(t('coverage.turns', { n: turns }));
  if (cooldown !== null) facts.push(t('coverage.cooldown', { n: formatInteger(cooldown) }));
  if (via !== null) facts.push(t('coverage.via', { status: statusName(via) }));
  return facts;
}

/** The conditions for an effect, such as a chance or a critical hit. */
function capCaveats(cap: CapabilityFacts): string[] {
  const { chance, conditional, onCrit, nova, stars, start, only, onlyStatus } = cap;
  const caveats: string[] = [];
  if (chance !== null)
    caveats.push(t('coverage.flag.chance', { chance: formatPercentValue(chance, { maxDecimals: 3 }) }));
  if (conditional) caveats.push(t('coverage.flag.conditional'));
  if (onCrit) caveats.push(t('coverage.flag.onCrit'));
  if (nova) caveats.push(t('coverage.flag.nova'));
  if (stars !== null) caveats.push(t('coverage.flag.stars', { n: formatInteger(stars) }));
  if (start) caveats.push(t('coverage.flag.start'));
  // `only` holds an element code and `onlyStatus` a status reference, so each takes its own way to
  // a name.
  if (only !== null) caveats.push(t('coverage.onlyElement', { element: elementParam(only) }));
  if (onlyStatus !== null) caveats.push(t('coverage.onlyStatus', { status: statusName(onlyStatus) }));
  return caveats;
}

export function providerLine(
  { unit, slot, cap, form, dependable }: CoverageProvider,
  need: CoverageNeed,
): string {
  const facts = [...capFacts(cap, need), ...capCaveats(cap), ...(form === null ? [] : [formWord(form)])];
  const who = { unit: unitLabel(unit), slot: slotParam(slot) };
  // Without facts the line needs a message of its own, or it would show the place for them with
  // nothing in it. With both outcomes of `dependable` that makes four messages.
  if (facts.length === 0)
    return t(dependable ? 'match.coverage.provider' : 'match.coverage.provider.undependable', who);
  return t(dependable ? 'match.coverage.provider.facts' : 'match.coverage.provider.factsUndependable', {
    ...who,
    facts: facts.join(POINT),
  });
}

export function coveredTip(entry: CoveredNeed): TipContent {
  const { need, by } = entry;
  return {
    title: needTitle(need),
    meta: by.map((provider) => providerLine(provider, need)),
    body: isDependable(entry) ? null : t('match.coverage.caveat'),
  };
}

/**
 * The body speaks of the form without testing the entry, so callers must pass only needs to which
 * this applies.
 */
export function formDependentTip({ need, by }: CoveredNeed): TipContent {
  return {
    title: needTitle(need),
    meta: by.map((provider) => providerLine(provider, need)),
    body: joinSentences([t('match.coverage.formOnly'), t('match.coverage.formNote')]),
  };
}

export function notCoveredTip({ lacking, unknown }: DraftCoverage): TipContent {
  // With nothing lacking, units in `unknown` could add nothing, so they are not mentioned.
  if (lacking.length === 0)
    return { title: t('match.coverage.allCovered'), body: t('match.coverage.allCovered.tip') };
  // Map.groupBy keeps the order of first appearance. Needs of the groups a, b, a give one line for
  // a with two needs, then one for b, while the title still counts three.
  const groups = Map.groupBy(lacking, ({ group }) => group);
  return {
    title: t('match.coverage.notCovered', { n: lacking.length }),
    meta: [...groups].map(([group, needs]) =>
      t('match.coverage.groupNeeds', {
        group: groupWord(group),
        needs: formatList(needs.map(needName), 'plain'),
      }),
    ),
    body:
      unknown.length === 0
        ? t('match.coverage.notCovered.tip')
        : t('match.coverage.unknownMayCover', {
            n: unknown.length,
            units: formatList(unknown.map(unitLabel), 'plain'),
          }),
  };
}

/**
 * The sum holds only while no need stands in two of these lists. With 8 covered, 2 form-dependent
 * and 3 lacking needs it is 13.
 */
export function needsTotal({ covered, formDependent, lacking }: DraftCoverage): number {
  return covered.length + formDependent.length + lacking.length;
}

/** A note on how the needs were counted. */
export function coverageNote(coverage: DraftCoverage, owner: SideRef): string {
  const { counted, covered, formDependent } = coverage;
  // `covered` leaves out the form-dependent needs although `total` includes them. The third
  // sentence accounts for that gap and is null when there is none.
  return joinSentences([
    t('match.coverage.note.covers', {
      ...sideSelect(owner),
      counted: counted.length,
      covered: covered.length,
      total: needsTotal(coverage),
      dependable: covered.filter(isDependable).length,
    }),
    t('match.coverage.note.counting'),
    formDependent.length === 0
      ? null
      : t('match.coverage.note.formDependent', {
          n: formDependent.length,
          why: t('match.coverage.formNote'),
        }),
    t('match.coverage.note.notCounted'),
  ]);
}

/** Which needs the banned unit would have met. */
export function removedLine({ unit: ref, known, lost }: Removed, counted: number): string {
  const unit = unitLabel(ref);
  // This test must come before the one for an empty `lost`: for an unknown unit an empty list does
  // not show that nothing was lost.
  if (!known) return t('match.coverage.removed.unknown', { unit });
  if (lost.length === 0) return t('match.coverage.removed.nothing', { counted, unit });
  // A need met in one form only is named together with that form, so the loss does not sound
  // certain.
  const needs = lost.map(({ need, form }) =>
    form === null
      ? needName(need)
      : t('match.coverage.lost.inForm', { need: needName(need), form: formWord(form) }),
  );
  return t('match.coverage.removed.took', { unit, needs: formatList(needs, 'plain') });
}
