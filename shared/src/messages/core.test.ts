import { describe, expect, it } from 'vitest';
import { TEXT_HOSTS } from '../app/build-values.ts';
import type { CodedMessage, CodedParams } from '../app/coded-message.ts';
import type { InterfaceLocale } from '../app/locales.ts';
import { MESSAGES } from './catalogs.ts';
import { type Catalogs, createMessageCore, type MessageFailure } from './core.ts';
import type { MessageKey } from './english.ts';
import { coded } from './messages.ts';

function coreFor(locale: InterfaceLocale, catalogs: Catalogs = MESSAGES) {
  const core = createMessageCore<MessageKey>({ catalogs, locale: () => locale });
  const reports: string[] = [];
  core.setReporter((failure: MessageFailure) => reports.push(failure.message));
  return { core, reports };
}

function say(locale: InterfaceLocale, key: MessageKey, params: CodedParams = {}): string | undefined {
  return coreFor(locale).core.text(key, params)?.value;
}

/** An attack on a unit that the same unit took. */
const unit = (name: string) => ({ unit: name, target: name, amount: '1,234' });

describe('wording', () => {
  it.each<[InterfaceLocale, MessageKey, CodedParams, string]>([
    ['en', 'opening.row.lineup', { lineup: 11, place: 2 }, 'lined up 11th to act, 2nd by SPD'],
    ['en', 'battle.filtered', { n: 1, total: '5' }, 'Showing the 1 step where chance had a say, of 5.'],
    ['en', 'upload.paused.wait', { n: 1 }, 'The intake asked Orvane to wait 1 minute.'],
    ['en', 'share.upload.waiting', { n: 0 }, 'No match is waiting to be uploaded.'],
    ['en', 'opening.chance.under', { pct: '1%' }, '<1%'],
    ['ja', 'opening.chance.under', { pct: '1%' }, '1%未満'],
    ['ja', 'opening.row.lineup', { lineup: 3, place: 2 }, '行動順は3番目、速度順では2位'],
    [
      'ja',
      'capture.notStored.mixed',
      { n: 3, kept: 2, lost: 1 },
      '3件：データベースへの書き込みに失敗しました。2件は証拠スライスを保持しており、次回の起動時に読み直されます。1件は保持できなかったため、Orvaneを再起動しても復元できません',
    ],
    ['zh-CN', 'share.upload.waiting', { n: 0 }, '没有等待上传的对局。'],
    ['zh-CN', 'share.upload.waiting', { n: 1 }, '有1场对局等待上传。'],
    ['zh-TW', 'enum.issue.identity_unknown', { side: 'team', team: 'A隊' }, '未擷取到A隊的玩家身分'],
    [
      'ko',
      'error.settings.feed-url-length',
      { max: 2048 },
      '업데이트 피드 주소가 너무 깁니다. 최대 2,048자까지 입력할 수 있습니다.',
    ],
    ['en-XA', 'battle.turn.label', { turn: '7b' }, '⟦Ţúŕñ 7b⟧'],
  ])('%s %s', (locale, key, params, expected) => {
    expect(say(locale, key, params)).toBe(expected);
  });

  it.each<InterfaceLocale>(['en', 'ko', 'en-XA'])(
    'is the same in %s for a namespace that was made ready',
    (locale) => {
      const { core, reports } = coreFor(locale);
      core.ready('battle');
      core.ready('nothing');
      const params = { unit: 'Alder', level: '2' };
      expect(core.text('battle.step.nova', params)).toEqual(
        coreFor(locale).core.text('battle.step.nova', params),
      );
      expect(reports).toEqual([]);
    },
  );

  it('names the hosts that the build talks to', () => {
    const text = say('en', 'share.log.uploaded');
    expect(text).toBe(`uploaded to ${TEXT_HOSTS.intakeHost}`);
  });

  it('keeps a name that is written from right to left apart from the words around it', () => {
    const row = (name: string) => say('en', 'opponents.row.aria', { name, record: '3-1', lastSeen: 'today' });
    expect(row('محمد')).toBe(row('Ann').replace('Ann', '\u2068محمد\u2069'));
  });

  it('hands the parts of a rich message to the renderers of its tags', () => {
    const { core } = coreFor('ko');
    const render = (name: string) => (chunks: unknown[]) => ({ [name]: chunks.join('') });
    const rich = core.parts<object>('opponents.row.matches', {
      n: 3,
      count: render('count'),
      label: render('label'),
    });
    expect(rich?.value).toEqual([{ count: '3' }, { label: '대전' }]);
    expect(core.parts('opponents.row.matches', { n: 3 })?.value).toBe('3대전');
    const node = { amount: '5' };
    expect(coreFor('en').core.parts<object>('battle.hp.lost', { amount: node })?.value).toEqual([
      '−',
      node,
      ' HP',
    ]);
  });
});

describe('Korean particles', () => {
  it.each<[MessageKey, CodedParams, string]>([
    ['pack.manifest.otherPack', { sequence: '13', named: '14' }, '팩 13을'],
    ['pack.manifest.otherPack', { sequence: '13', named: '14' }, '14로 '],
    ['pack.manifest.otherPack', { sequence: '13', named: '16' }, '16으로 '],
    ['pack.manifest.otherPack', { sequence: '13', named: '17' }, '17로 '],
    ['pack.untrusted', { sequence: '12', detail: '' }, '12가 '],
    ['pack.untrusted', { sequence: '10', detail: '' }, '10이 '],
    ['pack.untrusted', { sequence: '10000', detail: '' }, '10000이 '],
    ['battle.shared.took', { ...unit('빛'), amount: '1,200' }, '1,200을 '],
    ['battle.shared.took', { ...unit('하루'), amount: '1,234' }, '1,234를 '],
    ['battle.shared.took', unit('하루'), '하루가 '],
    ['battle.shared.took', unit('별'), '별이 '],
    ['battle.shared.took', unit('Bea'), 'Bea이(가) '],
    ['battle.shared.took', unit('하루 (달)'), '(달)이(가) '],
    ['battle.shared.took', unit('하루\uFDD1'), '1,234을(를) '],
    ['sheet.rotation.level-out-of-range', { level: '2.5', max: '4' }, '2.5로,'],
    ['sheet.rotation.level-out-of-range', { level: '-1', max: '4' }, '-1로,'],
    ['sheet.rotation.level-out-of-range', { level: '6', max: '4' }, '6으로,'],
  ])('%s %j', (key, params, expected) => {
    expect(say('ko', key, params)).toContain(expected);
  });

  it('stay a pair after a node, and fit the text before a tag that is left in place', () => {
    const { core } = coreFor('ko');
    const rights = core.parts<object>('share.contents.rights', { months: '24', email: { a: 1 }, url: 'u' });
    expect(rights?.value[2]).toMatch(/^\(으\)로 /);
    const used = { side: 'other', team: 'A팀', skill: 's' };
    expect(core.parts('battle.breakSkill.used', used)?.value).toBe('A팀이 s 사용');
    const who = (chunks: unknown[]) => chunks.join('').toUpperCase();
    expect(core.parts('battle.breakSkill.used', { ...used, who })?.value).toBe('A팀이 s 사용');
  });
});

describe('coded messages', () => {
  it('are worded with their coded parameters, two levels deep', () => {
    const none = coded('pack.none');
    const stats = coded('pack.content.stats', { detail: none });
    const check = coded('pack.selfCheck', { sequence: '7', reason: stats });
    const failed = coded('pack.checkFailed', { detail: check });
    expect(failed.text).toBe(
      'The check failed: pack 7 failed its own check: its stat catalog could not be read (No game data pack is published yet.).',
    );
    const { core } = coreFor('ko');
    expect(core.coded(failed)).toEqual({
      value: `확인에 실패했습니다: 팩 7이 자체 검사를 통과하지 못했습니다: 팩의 능력치 카탈로그를 읽을 수 없습니다(${none.text}).`,
      locale: 'ko',
    });
    expect(core.coded(failed, true)).toEqual({ value: failed.text, locale: 'en' });
    expect(core.coded('plain')).toEqual({ value: 'plain', locale: 'en' });
  });

  it('carry their parameters only when they have any', () => {
    expect(coded('pack.none')).toEqual({ code: 'pack.none', text: 'No game data pack is published yet.' });
    const params = { detail: 'why' };
    expect(coded('error.unexpected', params)).toEqual({ code: 'error.unexpected', params, text: 'why' });
  });

  it('show their own English where the catalog has no words', () => {
    const { core, reports } = coreFor('ja');
    const stranger: CodedMessage = { code: 'future.thing', text: 'A thing.' };
    expect(core.coded(stranger)).toEqual({ value: 'A thing.', locale: 'en' });
    expect(core.coded({ ...stranger, text: '' }).value).toBe('future.thing');
    expect(reports).toEqual(['i18n missing: future.thing (en)']);
    expect(core.source('en', 'future.thing')).toBeNull();
    expect(core.source('en', 'pack.none')).toBe('No game data pack is published yet.');
    expect(core.source('en', 'constructor.name')).toBeNull();
  });
});

describe('failures', () => {
  const unknown = 'menu.nothing' as MessageKey;

  it('an untranslated key gives English, counted and not reported', () => {
    const { core, reports } = coreFor('ko', { ...MESSAGES, ko: {} });
    expect(core.text('menu.file')).toEqual({ value: 'File', locale: 'en' });
    expect(core.failures()).toEqual(new Map([['fallback: menu.file (ko)', 1]]));
    expect(reports).toEqual([]);
  });

  it('are each reported once, however often they happen', () => {
    const broken: Catalogs = { ...MESSAGES, ko: { menu: { file: 'File {', view: '<b>View</b>' } } };
    const { core, reports } = coreFor('ko', broken);
    for (let i = 0; i < 3; i++) {
      expect(core.text('menu.file')).toEqual({ value: 'File', locale: 'en' });
      expect(core.text('menu.view', { b: 'x' })).toEqual({ value: 'View', locale: 'en' });
      expect(core.text('menu.app.about', { app: null as unknown as string })).toBeNull();
      expect(core.text(unknown)).toBeNull();
    }
    expect(reports).toEqual([
      expect.stringMatching(/^i18n syntax: menu\.file \(ko\): ./),
      'i18n format: menu.view (ko): Value for "b" must be of type function',
      'i18n empty-param: menu.app.about (ko): app',
      'i18n missing: menu.nothing (en)',
    ]);
    expect(core.failures().get('syntax: menu.file (ko)')).toBe(3);
  });

  it('a parameter left out is a format failure; an empty text and 0 are values', () => {
    const { core, reports } = coreFor('en');
    expect(core.text('menu.app.about')).toBeNull();
    expect(reports).toEqual([expect.stringMatching(/^i18n format: menu\.app\.about \(en\): .*app/)]);
    expect(core.text('menu.app.about', { app: '' })?.value).toBe('About ');
    expect(core.text('error.unexpected', { detail: 0 })?.value).toBe('0');
  });

  it('are thrown by a strict core', () => {
    const { core } = coreFor('en');
    core.setStrict(true);
    expect(() => core.text(unknown)).toThrow('i18n missing: menu.nothing (en)');
  });

  it('that came before the reporter are reported when they come again', () => {
    const core = createMessageCore<MessageKey>({ catalogs: MESSAGES, locale: () => 'en' });
    core.text(unknown);
    const reports: string[] = [];
    core.setReporter((failure) => reports.push(failure.kind));
    core.text(unknown);
    core.text(unknown);
    expect(reports).toEqual(['missing']);
  });
});
