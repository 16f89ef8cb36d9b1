import { COSMO_IPC_CHANNELS, IPC_CHANNELS } from '@orvane/shared';
import { expect, it } from 'vitest';
import { sampleAnswers } from './sample-answers.ts';

it('every channel of the page is answered', async () => {
  const sample = sampleAnswers();
  const { matches } = await sample.answer('matches.list');
  const { attempts } = await sample.answer('cosmo.attempts');
  const { matchId, self, opponent } = matches[0]!;
  const { battleUid } = attempts[0]!;
  const requests: Partial<Record<string, object>> = {
    'matches.get': { matchId },
    'matches.battleLog': { matchId },
    'matches.compareBuild': { matchId, side: 'self', templateId: self.roster[0]!.templateId },
    'opponents.get': { pseudonym: opponent.pseudonym },
    'opponents.setNote': { pseudonym: opponent.pseudonym, text: 'Bans Juniper.', tags: ['avoid'] },
    'settings.set': { uiDrafts: true },
    'cosmo.attempt': { battleUid },
    'cosmo.battleLog': { battleUid },
    'cosmo.settings.set': { recording: false },
    'cosmo.erase': { scope: 'all' },
    'cosmo.renderError': { code: 'render' },
  };
  for (const channel of [...IPC_CHANNELS, ...COSMO_IPC_CHANNELS]) {
    await expect(sample.answer(channel, requests[channel]), channel).resolves.not.toBeNull();
  }
  sample.close();
});
