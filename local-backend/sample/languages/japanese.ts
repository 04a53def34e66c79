/*
 * Gives sample mail its Japanese people, phrases and messages, as a single constant without logic.
 */
import type { Language } from './language.ts'

/**
 * The short name of the first two people is the family name, because 様 follows the family name in
 * polite Japanese: 雨宮 gives "雨宮様", with no space between them. The mailbox is written in Latin
 * letters and cannot be derived from the name. In the subjects, {month} is followed directly by の,
 * so no space belongs there either.
 */
export const japanese: Language = {
  locale: 'ja-JP',
  people: [
    ['雨宮 千尋', '雨宮', 'amamiya'],
    ['高梨 健太郎', '高梨', 'k.takanashi'],
    ['ミカエラ・ロッシ', 'ミカエラ', 'michaela.rossi'],
  ],
  greeting: '{name}様',
  closing: 'どうぞよろしくお願いいたします。',
  quoteLine: '{date} {name}のメール:',
  replyPrefix: 'Re: ',
  conversations: [
    {
      subject: '【ご確認のお願い】お見積書 {number}',
      text: 'お世話になっております。先日ご相談いただいた件のお見積書をお送りします。納期は三週間ほどを予定しております。',
    },
    {
      subject: '{month}の定例会議について',
      text: '会議室が変更になりました。四階の小会議室で、開始時刻は午後二時のままです。',
    },
    {
      subject: '京都旅行の写真',
      text: '写真を共有フォルダーに入れました。お寺の庭がとてもきれいに撮れています。',
    },
  ],
  replies: [
    '承知いたしました。ありがとうございます。',
    '確認しました。問題ありません。',
    '申し訳ありませんが、金曜日は都合がつきません。',
  ],
  newsletters: [
    {
      sender: ['こもれび文具店', 'news@komorebi-bungu.example'],
      subject: '✨{month}の新商品：万年筆用インク「夜明け」',
      text: '数量限定のインクと、手すきの便箋が入荷しました。ご来店をお待ちしております。',
    },
  ],
  receipts: [
    {
      sender: ['みどり通販', 'order@midori-tsuhan.example'],
      subject: 'ご注文ありがとうございます（注文番号：{number}）',
      text: 'ご注文を承りました。商品の発送時に、改めてメールでお知らせいたします。',
    },
  ],
  notices: [
    {
      sender: ['市立図書館', 'yoyaku@shiritsu-tosho.example'],
      subject: '予約資料のご用意ができました',
      text: 'お取り置き期間は一週間です。利用カードをお持ちください。',
    },
  ],
  meetings: [{ subject: '会議招待：{project}打ち合わせ', text: '進捗と今後の予定を確認します。' }],
}
