// Whether this computer is ready to capture, and what to do about what is missing.
import type { CapturePreflight, CodedMessage, PreflightCheck } from '@orvane/shared';
import { Button } from '../kit/controls.tsx';
import { formatWhen } from '../kit/formatters.ts';
import { Notice, Section } from '../kit/layout.tsx';
import { codedNode, englishNode, has, rich, t } from '../kit/messages.tsx';
import type { AsyncState } from '../kit/requests.ts';

interface PreflightProps {
  preflight: AsyncState<CapturePreflight>;
  /** The English text of the error above the checks. Advice that it already gives is not repeated. */
  told: string;
}

export function Preflight({ preflight: { data, error, loading, reload }, told }: PreflightProps) {
  return (
    <Section
      title={t('capture.checks.title')}
      aside={
        <Button disabled={loading} onClick={reload}>
          {t(loading ? 'capture.checks.checking' : 'capture.checks.again')}
        </Button>
      }
    >
      {error !== null && <Notice tone="error">{t('capture.checks.failed', { error })}</Notice>}
      {data !== null && (
        <>
          <ul className="preflight">
            {data.checks.map((check) => (
              <Check key={check.id} check={check} told={told} />
            ))}
          </ul>
          <p className="small dim">{dumpcapSentence(data)}</p>
        </>
      )}
    </Section>
  );
}

/** One check and its result, with advice if it failed. */
function Check({ check, told }: { check: PreflightCheck; told: string }) {
  const { ok, detail, advice } = check;
  return (
    <li data-failed={!ok || undefined}>
      <span
        className="tone"
        data-tone={ok ? 'live' : 'defeat'}
        role="img"
        aria-label={t(ok ? 'capture.checks.passed.aria' : 'capture.checks.notPassed.aria')}
      >
        {ok ? '✓' : '✗'}
      </span>
      <span className="preflight__label">{checkLabel(check)}</span>
      {advice !== null && !told.includes(advice.text) && <p>{adviceNode(advice)}</p>}
      <span className="preflight__detail small dim">{englishNode(detail)}</span>
    </li>
  );
}

/** Advice on a failed check. A command to type gets its own line. */
export function adviceNode(advice: CodedMessage) {
  const { code, params } = advice;
  if (typeof params?.command !== 'string' || !has(code)) return codedNode(advice);
  return rich(code, {
    ...params,
    command: (
      <code className="capture-command" data-verbatim="">
        {params.command}
      </code>
    ),
  });
}

/** The answer's type allows any id. One without words shows the label that came with it, not a bare key. */
function checkLabel({ id, label }: PreflightCheck) {
  const key = `capture.preflight.${id}`;
  return has(key) ? t(key) : englishNode(label);
}

function dumpcapSentence({ dumpcap: { path, version }, checkedAt }: CapturePreflight): string {
  const when = formatWhen(checkedAt);
  if (path === null) return t('capture.checks.dumpcap.notFound', { when });
  if (version === null) return t('capture.checks.dumpcap.versionUnknown', { path, when });
  return t('capture.checks.dumpcap.found', { version, path, when });
}
