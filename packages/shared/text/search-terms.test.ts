import { expect, test } from 'vitest';
import { searchTerms } from './search-terms.ts';

test.each([
  ['Fix the LOGIN flow, ok? Größe, größe!', ['fix', 'the', 'login', 'flow', 'größe']],
  ['a - _ é 7', []],
  ['השגיאה בדף', ['שגיאה', 'בדף']],
  ['إصلاح خطأ في الدخول', ['إصلاح', 'خطأ', 'دخول']],
  ['लॉगिन', ['लॉगिन']],
  // What follows a word without a space is none of it.
  ['API를 결제', ['api', '결제']],
  ['결제를 화면에서는 회의', ['결제', '화면', '회의']],
  ['ログイン画面のエラー', ['ログイン', '画面', 'エラー']],
  ['用户登录', ['用户', '登录']],
  ['หน้าเข้าสู่ระบบ', ['หน้า', 'เข้า', 'สู่', 'ระบบ']],
  // Alone, an ideograph is a word; a syllable is not.
  ['鍵 の', ['鍵']],
])('the words of "%s"', async (text, words) => {
  expect(await searchTerms(text, 3)).toEqual(words);
});
