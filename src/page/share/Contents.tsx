// What a contribution contains, down to the last field.
import {
  activeLocale,
  PRIVACY_EMAIL,
  PRIVACY_NOTICE,
  RETENTION_MONTHS,
  type SharePreview,
} from '@orvane/shared';
import type { ReactNode } from 'react';
import { Fold } from '../kit/Fold.tsx';
import { formatInteger } from '../kit/formatters.ts';
import { englishNode, rich, t } from '../kit/messages.tsx';

/** The end of an evidence manifest's file name. */
const MANIFEST_SUFFIX = '.evidence.json';

/** The text that players have to agree to before an export. The text for uploads is in `ShareConsent`. */
export function ConsentText({ preview }: { preview: SharePreview }) {
  const { clientBuild, contents } = preview;
  // Only the zh-TW interface links to the Chinese notice. Every other interface language gets the
  // English one.
  const url = activeLocale().ui === 'zh-TW' ? PRIVACY_NOTICE.zhTW : PRIVACY_NOTICE.en;
  // Pairs of a label and its words. The label is also the React key below, so two terms must not
  // have the same label in any language. The words are nodes, not strings, because `rich` sets
  // elements such as the file suffix into a text.
  const terms: [string, ReactNode][] = [
    [
      t('share.contents.match.label'),
      clientBuild === null
        ? t('share.contents.match')
        : t('share.contents.matchBuild', { build: clientBuild }),
    ],
    [t('share.contents.player.label'), t('share.contents.player')],
    [t('share.contents.unit.label'), t('share.contents.unit')],
    [t('share.contents.never.label'), t('share.contents.never')],
    [
      t('share.contents.evidence.label'),
      rich('share.contents.evidence', { suffix: <code data-verbatim="">{MANIFEST_SUFFIX}</code> }),
    ],
    [t('share.contents.signature.label'), signature(preview)],
    [
      t('share.contents.rights.label'),
      rich('share.contents.rights', {
        months: String(RETENTION_MONTHS),
        email: englishNode(PRIVACY_EMAIL),
        url: englishNode(url),
      }),
    ],
  ];
  // The terms explain the contribution in prose, and the fold lists the exact field paths from the
  // preview. Each path is its own key, so the list relies on paths that do not repeat.
  return (
    <div className="contents">
      <p>{t('share.contents.intro')}</p>
      <dl>
        {terms.map(([label, words]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd className="mute">{words}</dd>
          </div>
        ))}
      </dl>
      <Fold title={t('share.contents.fields', { count: formatInteger(contents.length) })}>
        <ul className="contents__fields code mute" data-verbatim="">
          {contents.map((path) => (
            <li key={path}>{path}</li>
          ))}
        </ul>
      </Fold>
    </div>
  );
}

/**
 * `keyFile` only selects the text: null takes the one ending in `memory`, a value the one ending
 * in `keyFile`. Its value is not shown, but both texts are given the public key and the two
 * version numbers.
 */
function signature({ keyFile, publicKey, schemaVersion, bundleVersion }: SharePreview) {
  return rich(keyFile === null ? 'share.contents.signature.memory' : 'share.contents.signature.keyFile', {
    key: <code data-verbatim="">{publicKey}</code>,
    schema: String(schemaVersion),
    format: String(bundleVersion),
  });
}
