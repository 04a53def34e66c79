/*
 * Provides the Chinese share of the sample mail, in text that has no spaces between words.
 */
import type { Language } from './language.ts'

/**
 * The second entry of a person is the given name, and it cannot be cut from the full name by
 * position: one surname here has two characters. One name is in traditional characters although
 * the locale is zh-CN. The reply prefix ends with a full-width colon and no space, so a search for
 * ":" misses it.
 */
export const chinese: Language = {
  locale: 'zh-CN',
  people: [
    ['林书瑶', '书瑶', 'lin.shuyao'],
    ['欧阳明远', '明远', 'ouyang.mingyuan'],
    ['陳雅雯', '雅雯', 'chen.yawen'],
  ],
  greeting: '{name}，你好：',
  closing: '祝好！',
  quoteLine: '{date}，{name}写道：',
  replyPrefix: '回复：',
  conversations: [
    {
      subject: '合同 {number} 的修改意见',
      text: '付款时间改成三十天，其他条款不变。请你今天看一下，没有问题的话我们明天就签。',
    },
    {
      subject: '{project}项目{month}进度',
      text: '设计稿已经完成，印刷厂下周开始打样。附件里是最新的时间表。',
    },
    {
      subject: '周末一起爬山吗？',
      text: '天气预报说是晴天。我们打算八点在地铁站集合，中午在山顶吃面。',
    },
  ],
  replies: ['好的，谢谢！', '收到，我明天上午发给你。', '第二版更好，就用这个吧。'],
  newsletters: [
    {
      sender: ['山水茶舍', 'news@shanshui-tea.example'],
      subject: '【限时优惠】好茶到店，第二件半价',
      text: '高山采摘，小批量炒制。新会员再送一只白瓷杯。',
    },
  ],
  receipts: [
    {
      sender: ['快鹿速运', 'service@kuailu.example'],
      subject: '您的包裹 {number} 正在派送',
      text: '快递员将在今天下午送达，请保持电话畅通。',
    },
  ],
  notices: [
    {
      sender: ['小区物业', 'wuye@qingyuan.example'],
      subject: '停水通知：周三上午九点至十二点',
      text: '因管道检修，届时将暂停供水，请提前储水。',
    },
  ],
  meetings: [{ subject: '邀请：{project}周会', text: '请提前填写本周的工作总结。' }],
}
