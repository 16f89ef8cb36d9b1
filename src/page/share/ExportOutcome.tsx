// The files that the last export wrote, and where it stopped if it did.
import type { ExportedFile, ExportResult } from '@orvane/shared';
import { joinSentences } from '../kit/formatters.ts';
import { Notice } from '../kit/layout.tsx';
import { englishNode, formatCoded, t } from '../kit/messages.tsx';
import { evidenceSentence, fileFacts } from './export-words.ts';

/**
 * Draws one of three notices: a stopped export, a single file, or the general layout for any other
 * number of files. The texts of one file are built here, while longer lists go through `Files` and
 * `FileLine`, which use the same `fileFacts` and `evidenceSentence`.
 */
export function ExportOutcome({ result }: { result: ExportResult }) {
  const { files, stopped, unchanged = 0, contributions } = result;
  // Tested before the number of files, because a stopped export can still list files written
  // earlier. With one such file, the branch below would otherwise report plain success.
  if (stopped !== undefined) {
    const where = { path: stopped.path, error: formatCoded(stopped.error) };
    return (
      <Notice tone="error">
        <p>{t(stopped.written ? 'share.outcome.stoppedLogged' : 'share.outcome.stoppedUnwritten', where)}</p>
        {files.length > 0 && (
          <>
            <p>{t('share.outcome.writtenBefore')}</p>
            <Files files={files} />
          </>
        )}
      </Notice>
    );
  }
  // Null when nothing was held back, and `joinSentences` then leaves the sentence out.
  const left = unchanged > 0 ? t('share.outcome.notSentAgain', { n: unchanged }) : null;
  // `evidence` can be absent, and its `path` is null when no manifest was written. One file with a
  // manifest is enough to choose the wording that mentions manifests.
  const withManifests = files.some(({ evidence }) => Boolean(evidence?.path));
  if (files.length === 1) {
    const file = files[0]!;
    const facts = t('share.outcome.facts', fileFacts(file));
    const evidence = evidenceSentence(file);
    return (
      <Notice tone="info">
        <p>{t('share.outcome.writtenTo', { path: file.path })}</p>
        <p className="mute">
          {joinSentences([
            facts,
            t(withManifests ? 'share.outcome.sendBoth' : 'share.outcome.sendFile'),
            left,
          ])}
        </p>
        {evidence !== null && <p className="mute">{evidence}</p>}
      </Notice>
    );
  }
  const send = t(withManifests ? 'share.outcome.sendEveryWithManifest' : 'share.outcome.sendEvery');
  return (
    <Notice tone="info">
      <p>{t('share.outcome.split', { bundles: files.length, matches: contributions })}</p>
      <Files files={files} />
      <p className="mute">{joinSentences([send, left])}</p>
    </Notice>
  );
}

/**
 * The path serves as the React key, so the paths within one result have to differ.
 */
function Files({ files }: { files: readonly ExportedFile[] }) {
  return (
    <ul className="share__files">
      {files.map((file) => (
        <FileLine key={file.path} file={file} />
      ))}
    </ul>
  );
}

function FileLine({ file }: { file: ExportedFile }) {
  const evidence = evidenceSentence(file);
  return (
    <li>
      <code>{englishNode(file.path)}</code>{' '}
      <span className="mute small">{t('share.file.facts', fileFacts(file))}</span>
      {evidence !== null && <p className="mute small">{evidence}</p>}
    </li>
  );
}
