// Answers the Cosmo Gate channels from the service behind them.
import type { CosmoSource } from '../cosmo/source.ts';
import type { Log } from '../log/json-lines.ts';
import type { CosmoHandlers } from './dispatch.ts';

export function cosmoHandlers(source: CosmoSource, log: Log): CosmoHandlers {
  return {
    'cosmo.bosses': () => source.bosses(),
    'cosmo.attempts': (request) => source.attempts(request),
    'cosmo.attempt': ({ battleUid }) => source.attempt(battleUid),
    'cosmo.battleLog': ({ battleUid }) => source.battleLog(battleUid),
    'cosmo.health': () => source.health(),
    'cosmo.settings.get': () => source.settings(),
    'cosmo.settings.set': (patch) => source.setSettings(patch),
    'cosmo.erase': (request) => source.erase(request),
    'cosmo.renderError': ({ code }) => {
      log('error', 'cosmo.render-error', { code });
    },
  };
}
