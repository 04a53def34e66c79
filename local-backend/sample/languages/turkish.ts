/*
 * Carries the Turkish texts of sample mail in a single constant of plain data.
 */
import type { Language } from './language.ts'

export const turkish: Language = {
  locale: 'tr-TR',
  people: [
    ['Işıl Çağlayan', 'Işıl', 'isil.caglayan'],
    ['Oğuz Şimşekli', 'Oğuz', 'oguz.simsekli'],
  ],
  greeting: 'Merhaba {name},',
  closing: 'Sevgiler,',
  quoteLine: '{name}, {date} tarihinde şunu yazdı:',
  replyPrefix: 'Ynt: ',
  conversations: [
    {
      subject: 'İzmir gezisi için öneriler',
      text: 'Otel sahile yürüyerek beş dakika. Cumartesi günü pazara gidelim, akşam da iskelede balık yeriz.',
    },
    {
      subject: '{number} numaralı sipariş hakkında',
      text: 'Kumaş örnekleri geldi ama mavi olan istediğimizden daha koyu. Bakıp bana yazar mısın?',
    },
  ],
  replies: ['Çok iyi, teşekkürler!', 'Tamam, yarın hallederim.', 'Bence ikinci seçenek daha güzel.'],
  newsletters: [
    {
      sender: ['Çınaraltı Kitap', 'bulten@cinaralti.example'],
      subject: 'Işıklı akşamlar için on kitap',
      text: 'Editörlerimizin bu ay elinden bırakamadığı romanlar ve kısa öyküler.',
    },
  ],
  receipts: [
    {
      sender: ['Güneş Market', 'siparis@gunesmarket.example'],
      subject: 'Siparişiniz yola çıktı ({number})',
      text: 'Paketiniz bugün 14:00 ile 18:00 arasında kapınızda olacak.',
    },
  ],
  notices: [
    {
      sender: ['Apartman Yönetimi', 'yonetim@cinarapartmani.example'],
      subject: 'Su kesintisi: salı günü',
      text: 'Saat 10 ile 13 arasında sular akmayacak.',
    },
  ],
  meetings: [{ subject: 'Davet: {project} toplantısı', text: 'Gündem: takvim ve bütçe.' }],
}
