// What a language tag says of the language, and of the script of Chinese.

/** The regions that write Chinese in the traditional script. */
const TRADITIONAL_REGIONS = ['tw', 'hk', 'mo'];

/** The language of a tag, also of one written as "zh_TW". Chinese is "zh-CN" or "zh-TW", for its two scripts. */
export function languageOfTag(tag: string): string {
  // A single letter opens an extension, such as one for the calendar, which tells nothing of the script.
  const [core = ''] = tag.trim().toLowerCase().replaceAll('_', '-').split(/-.-/, 1);
  const [language = '', ...subtags] = core.split('-');
  if (language !== 'zh') return language;
  if (subtags.includes('hans')) return 'zh-CN';
  return ['hant', ...TRADITIONAL_REGIONS].some((subtag) => subtags.includes(subtag)) ? 'zh-TW' : 'zh-CN';
}
