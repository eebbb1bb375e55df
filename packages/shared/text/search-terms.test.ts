import { expect, test } from 'vitest';
import { searchTerms } from './search-terms.ts';

test.each([
  ['Fix the LOGIN flow, ok? Größe, größe!', ['fix', 'the', 'login', 'flow', 'größe']],
  ['a - _ é 7', []],
  ['התחברות', ['התחברות']],
  ['लॉगिन', ['लॉगिन']],
  // What follows a word without a space is none of it.
  ['API를 결제', ['api', '결제']],
  ['ログイン画面のエラー', ['ログイン', '画面', 'エラー']],
  ['用户登录', ['用户', '登录']],
  ['หน้าเข้าสู่ระบบ', ['หน้า', 'เข้า', 'สู่', 'ระบบ']],
  // Alone, an ideograph is a word; a syllable is not.
  ['鍵 の', ['鍵']],
])('the words of "%s"', async (text, words) => {
  expect(await searchTerms(text, 3)).toEqual(words);
});
