/*
 * Provides the Arabic share of the sample mail, which brings right-to-left text into subjects,
 * bodies and sender names. LANGUAGES lists it once, so it is used a tenth as often as English.
 */
import type { Language } from './language.ts'

/**
 * The names in braces stay in Latin letters inside the Arabic text, so a subject such as the one
 * with {number} mixes both writing directions. The newsletter's discount is written in
 * Arabic-Indic digits, which a search for 0 to 9 does not find. People have only the part of an
 * address before the @, whereas the other senders have a complete address.
 */
export const arabic: Language = {
  locale: 'ar-EG',
  people: [
    ['ليلى الشريف', 'ليلى', 'layla.elsherif'],
    ['يوسف الحداد', 'يوسف', 'y.haddad'],
    ['نادية منصور', 'نادية', 'nadia.mansour'],
  ],
  greeting: 'مرحباً {name}،',
  closing: 'مع أطيب التحيات،',
  quoteLine: 'في {date}، كتب {name}:',
  replyPrefix: 'رد: ',
  conversations: [
    {
      subject: 'عرض السعر رقم {number} لتجديد المكتب',
      text: 'أرفقت لك العرض بعد التعديل. السعر يشمل الطلاء والإضاءة، ولا يشمل الأثاث. هل نوقّع هذا الأسبوع؟',
    },
    {
      subject: 'موعد الاجتماع مع فريق {project}',
      text: 'يفضّل الفريق صباح الأحد عند العاشرة. إن لم يناسبك الوقت فيمكننا تغييره اليوم.',
    },
    {
      subject: 'صور حفل التخرج',
      text: 'وصلت الصور أخيراً! سأطبع ما يعجبك منها قبل نهاية الشهر.',
    },
  ],
  replies: ['ممتاز، شكراً جزيلاً!', 'موافق، سأرسل النسخة النهائية غداً.', 'أحتاج يوماً آخر لمراجعة الأرقام.'],
  newsletters: [
    {
      sender: ['مكتبة النيل', 'news@nile-bookshop.example'],
      subject: 'خصم ٢٠٪ على كتب الأطفال حتى نهاية {month}',
      text: 'قصص مصوّرة جديدة، وركن للقراءة كل يوم جمعة في فرعنا بوسط المدينة.',
    },
  ],
  receipts: [
    {
      sender: ['متجر الواحة', 'orders@alwaha-store.example'],
      subject: 'تم شحن طلبك رقم {number}',
      text: 'سيصل الطرد خلال يومين. يمكنك تتبّعه من صفحة طلباتك.',
    },
  ],
  notices: [
    {
      sender: ['النادي الرياضي', 'info@alnadi.example'],
      subject: 'تغيير مواعيد المسبح',
      text: 'يفتح المسبح أبوابه من السابعة صباحاً حتى التاسعة مساءً.',
    },
  ],
  meetings: [{ subject: 'دعوة: متابعة {project}', text: 'سنراجع المهام المتأخرة والخطوات التالية.' }],
}
