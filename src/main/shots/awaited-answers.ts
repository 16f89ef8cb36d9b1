// Counts what the page asks for, so that a run can tell when it has all its answers.
import type { AnswerRequest } from '../shell/shell.ts';

export interface Asking {
  asked: number;
  /** Requests without an answer yet. */
  waiting: number;
}

export function watchRequests(answer: AnswerRequest, asking: Asking): AnswerRequest {
  return async (channel, request) => {
    asking.asked += 1;
    asking.waiting += 1;
    try {
      return await answer(channel, request);
    } finally {
      asking.waiting -= 1;
    }
  };
}
