/*
 * Provides the Korean side of the sample mail, one constant that only holds texts.
 */
import type { Language } from './language.ts'

/**
 * Korean particles change with the last sound of the word before them. The texts therefore attach
 * none to a placeholder: the quote line puts 이 after the fixed word 님, which is right for any
 * name, and {nextMonth} stands before a noun without a particle. Keep this when adding texts.
 */
export const korean: Language = {
  locale: 'ko-KR',
  people: [
    ['한서윤', '서윤', 'seoyun.han'],
    ['도현우', '현우', 'hyunwoo.do'],
  ],
  greeting: '{name} 님, 안녕하세요.',
  closing: '감사합니다.',
  quoteLine: '{date}, {name} 님이 작성:',
  replyPrefix: 'Re: ',
  conversations: [
    {
      subject: '견적서 {number} 검토 부탁드립니다',
      text: '수정된 견적서를 보내 드립니다. 배송비는 포함되어 있고, 설치 날짜는 다음 주에 정하면 됩니다.',
    },
    {
      subject: '{nextMonth} 워크숍 장소',
      text: '강가에 있는 작은 숙소를 찾았습니다. 회의실이 두 개 있고 저녁 식사도 준비해 준다고 합니다.',
    },
  ],
  replies: [
    '네, 좋습니다. 감사합니다!',
    '확인했습니다. 내일까지 보내 드릴게요.',
    '두 번째 안이 더 좋은 것 같아요.',
  ],
  newsletters: [
    {
      sender: ['달빛 서점', 'letter@dalbit-books.example'],
      subject: '이번 주 추천 도서 다섯 권',
      text: '긴 밤에 읽기 좋은 소설과 짧은 여행기를 골랐습니다.',
    },
  ],
  receipts: [
    {
      sender: ['한아름 마트', 'order@hanareum.example'],
      subject: '주문하신 상품이 발송되었습니다 (주문번호 {number})',
      text: '상품은 내일 오후에 도착할 예정입니다.',
    },
  ],
  notices: [
    {
      sender: ['아파트 관리사무소', 'office@haneul-apt.example'],
      subject: '엘리베이터 점검 안내',
      text: '목요일 오전 10시부터 정오까지 운행이 중단됩니다.',
    },
  ],
  meetings: [{ subject: '초대: {project} 주간 회의', text: '지난주 결과와 이번 주 계획을 나눕니다.' }],
}
