// The questions before a change that lets something into or out of this computer.
import { APP_NAME, SHARE_ACCEPT_LABEL, SHARE_CONSENT } from '@orvane/shared';
import type { AppWindow, Question } from '../shell/shell.ts';
import { type UpdateQuestion, updateQuestionText } from '../words/words.ts';

const { en, zhTW } = SHARE_CONSENT;

const SHARING: Question = {
  title: APP_NAME,
  message: [{ lang: 'en', text: en.message }, ' / ', { lang: 'zh-TW', text: zhTW.message }],
  detail: [
    { lang: 'en', text: en.paragraphs.join('\n\n') },
    '\n\n——\n\n',
    { lang: 'zh-TW', text: zhTW.paragraphs.join('\n\n') },
  ],
  buttons: [SHARE_ACCEPT_LABEL, "Don't share · 不分享"],
  default: 1,
  cancel: 1,
};

/** True only when the player chose the button that agrees. */
export async function confirmUpdateStep(
  window: Pick<AppWindow, 'ask'>,
  question: UpdateQuestion,
): Promise<boolean> {
  const { accept, cancel, ...text } = updateQuestionText(question);
  return (await window.ask({ ...text, buttons: [accept, cancel], default: 1, cancel: 1 })) === 0;
}

export async function confirmSharing(window: Pick<AppWindow, 'ask'>): Promise<boolean> {
  return (await window.ask(SHARING)) === 0;
}
