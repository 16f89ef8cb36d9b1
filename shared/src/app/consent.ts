// The question whether to share matches, in the two languages of the regions where sharing is offered. The page shows
// the same words.
import { PRIVACY_EMAIL, PRIVACY_NOTICE, TEXT_HOSTS } from './build-values.ts';

/** How long the maker keeps a shared match. */
export const RETENTION_MONTHS = 24;

interface ConsentText {
  /** The question in one sentence. */
  message: string;
  paragraphs: readonly string[];
}

const { intakeHost } = TEXT_HOSTS;

/** Raise this when the question's words say something new: a yes counts only for the words it was given to. */
export const SHARE_WORDS_VERSION = '2';

export const SHARE_CONSENT: { readonly en: ConsentText; readonly zhTW: ConsentText } = {
  en: {
    message: 'Share your ranked matches with TAVU?',
    paragraphs: [
      `Orvane can upload every ranked match it records, those already recorded included, to ${intakeHost}. ` +
        'TAVU makes public statistics of them, such as popular builds, and checks uploads against each other so ' +
        'that invented matches stay out. It never publishes the uids in them.',
      "Each match sends its draft and bans, both teams' units and gear, the result, your game uid and rating, and " +
        "the opponent's tier. It never sends the opponent's uid, in-game names, chat, or a recording of the match.",
      'Uploads are signed with a key made for this install, so that TAVU can tell that they come from one install. ' +
        `${intakeHost} sees your IP address, which is not stored with the matches.`,
      `TAVU keeps what you share for up to ${RETENTION_MONTHS} months after it arrives, then deletes it. The public ` +
        'statistics hold no uid. Sharing is optional, and nothing else in Orvane changes without it.',
      'You can turn sharing on or off at any time on the Share page; turning it off stops uploading at once. To see ' +
        `or delete what you sent, write to ${PRIVACY_EMAIL} with the install key that the Share page shows. The ` +
        `privacy notice, ${PRIVACY_NOTICE.en}, explains how TAVU handles shared matches, and your rights.`,
    ],
  },
  zhTW: {
    message: '要與 TAVU 分享你的排位戰嗎？',
    paragraphs: [
      `Orvane 可以把它記錄的每一場排位戰（包括已經記錄的）上傳到 ${intakeHost}。TAVU 用這些對戰製作公開統計，` +
        '例如熱門配裝，並互相核對上傳內容，以排除捏造的對戰。TAVU 絕不公開其中的 uid。',
      '每場對戰會傳送選角與禁用、雙方隊伍的角色與裝備、結果、你的遊戲 uid 與分數，以及對手的段位。' +
        '絕不傳送對手的 uid、遊戲內名稱、聊天內容或對戰錄影。',
      '上傳內容以專為這次安裝產生的金鑰簽署，讓 TAVU 能辨認它們來自同一個安裝。' +
        `${intakeHost} 會看到你的 IP 位址，但不會與對戰一起儲存。`,
      `TAVU 最多保留你分享的內容 ${RETENTION_MONTHS} 個月（自送達起算），之後刪除。公開統計不含 uid。` +
        '分享完全自願；不分享，Orvane 的其他功能也不會有任何改變。',
      '你隨時可以在「分享」頁面開啟或關閉分享；關閉後會立即停止上傳。若要查看或刪除你傳送的內容，請附上「分享」' +
        `頁面顯示的安裝金鑰，寫信到 ${PRIVACY_EMAIL}。隱私權聲明（${PRIVACY_NOTICE.zhTW}）` +
        '說明 TAVU 如何處理分享的對戰，以及你的權利。',
    ],
  },
};
