// Texts that the model reports as organisations and that name none: periods, roles, balance-sheet items, systems.
import { isDictionaryWord } from '#main/entities/dictionary.ts';
import { isChineseOrgSentenceNoise } from '#main/entities/organisations/org-name-validation.ts';
import { endsWithAny, words } from '#main/entities/word-matching.ts';
import { withoutSpace } from '#shared/without-space.ts';

export const ORG_NOISE_TEXTS: ReadonlySet<string> = new Set(
  words(`
    吸收合并方 被合并方 被吸收合并方 交易对方 交易标的 发行对象 认购对象 受让方 转让方 收购方 被收购方 标的公司 合并后公司
    存续公司 新设公司 甲方 乙方 丙方 丁方 供方 需方
    本期 上期 本季 上季 报告期 本报告期 上年同期 去年同期
    款项的性质 评估/估值对象 评估/估值结果 差异 差異 账面价值 公允价值 评估值
    中华人民共和国 中华人民共和 中华民国 中国 美国 日本 韩国 英国 法国 德国 俄罗斯 加拿大 澳大利亚 新西兰 新加坡 马来西亚 泰国 越南 意大利 西班牙
    国务院 全国人大 全国人民代表大会 全国政协 中央政治局 国家监委
    货款代理 印花税公司 动火 利随本清 大写 小写 ta Ta ta们
  `),
);

/** What contracts say to use: the model is nearly as sure of these programs as of foreign companies. */
export const SOFTWARE: ReadonlySet<string> = new Set(
  words(`
    Word Excel Outlook Windows Linux Ubuntu Android Chrome Firefox Photoshop Jenkins Docker Kubernetes Redis Nginx Tomcat Kafka
    Hadoop Github Gitlab Postman Matlab Simulink Tableau Python Java Zoom Skype Modbus Profinet Profibus Ethernet
    Javascript Typescript Jquery Nodejs Html Css Sql Json Xml Php Mysql Mariadb Sqlserver Sqlite Postgres Postgresql Mongodb Elasticsearch
    Angular Angularjs Webpack Hibernate Mybatis Springmvc Springboot Springcloud Zookeeper Dubbo Websocket Ssh Svn Git Token
    Haproxy Keepalived Lvs Mycat Zabbix Ansible Grafana Logstash Kibana Rabbitmq Rocketmq Activemq Memcached Nacos Freemarker Thymeleaf
    React Vue Lombok Jsp Servlet Ajax Bootstrap Echarts Vuex Uniapp Flask Django Scrapy Pandas Numpy Tensorflow Pytorch Opencv Maven Gradle Junit
    Jmeter Selenium Loadrunner Wireshark Hbase Flink Sqoop Vmware Webkit Powerpoint Golang Elementplus Webstorm Pycharm Vscode Xcode Axure Xmind Navicat Internet Intranet Extranet Hdfs Mapreduce
    Openstack Dokan Ceph Glusterfs Centos Debian Solidworks Autocad Coreldraw Sketchup Labview Multisim Arcgis Spss Eviews Stata Endnote Graphpad Keras Tensorrt Opengl Opencl Okhttp
  `),
);

/** What plans and reports abbreviate, and the types of data. */
export const TECHNICAL_TERMS: ReadonlySet<string> = new Set(
  words(
    `
    DAU MAU GMV ROI KPI OKR ERP CRM API SDK VLAN VPN DNS HTTP HTTPS FTP CAD PGC UGC PUGC MCN ELK Decimal Integer Boolean
    PLC DCS SCADA HMI CNC AGV RGV MES WMS WCS TMS PLM BIM GIS RFID FPGA MCU CPU GPU LED LCD OLED AMOLED UAT BUG DEBUG LOGO MQTT SLA OA DBSCAN
    Web App IT HR PR UI UX QA PMO CEO CFO CTO COO Socket Camera Library Clustering Scenarios
  `,
  ),
);

/** MySQL, MYSQL and mysql are written as people like. */
export function isProgram(word: string): boolean {
  return SOFTWARE.has(word.charAt(0).toUpperCase() + word.slice(1).toLowerCase());
}

const NOISE_ENDINGS = words(`
  准备期末余 减值损失 减值准备 坏账准备 累计折旧 递延所得税 应付职工薪酬 未分配利润
  垫资款 支出 管理系统 操作系统 支付系统 结算系统 交易系统 信息平台
  公示系统 公开网 资讯网 信息网 查询网 信用中国
  股东 实际控制人 一致行动人 最终受益人 党员 团员
`);

/** 募集资金, but 云舟科技资金 names a firm. */
const FUNDS =
  /(?:专项|募集|自有|自筹|财政|流动|补[助贴]|引导|扶持|周转|配套|闲置|救助|奖励|结余|剩余|预算|社会|信贷|流转)资金$/;

const ORGAN_ENDINGS = words('董事会 股东会 监事会 理事会 管理委员会 委员会');
const SHORT_ORG_ENDINGS = words('公司 银行 法院 集团 中心');

/** 热情地, but not 新天地 */
const isManner = (text: string): boolean =>
  /^[\u4e00-\u9fa5]{2}地$/.test(text) &&
  isDictionaryWord(text.slice(0, 2)) &&
  !isDictionaryWord(text.slice(1));

// 深圳市, 已将砂石
const BARE_REGION = /^[\u4e00-\u9fa5]{2,3}[省市县区]$/;
const SENTENCE_START = /^(?:已|将|未|并|且|故|遂|仍|均|那?[我你他她])[\u4e00-\u9fa5]{1,5}$/;

/** 事假（青禾）0.5天, of which the model takes in the bracket; but 云帆度假 */
const LEAVE = /^[\u4e00-\u9fa5]{1,3}(?<!度)假[（(]?$/;

const PERIOD = /^\d{4}年(?:度|第[一二三四]季度|\d{1,2}月|\d{1,2}-\d{1,2}月?)$/; // 2023年第一季度
const YEARS = /^\d{4}(?:-\d{4})?年?$/; // 2022-2023
const ASCII_ONLY = /^[\x20-\x7e]*$/;

const COMPANY_MARKS: readonly RegExp[] = [
  /[A-Z]{2}/, // ABC
  /\b(?:co|ltd|limited|inc|llc|llp|plc|gmbh|ag|kg|corp|corporation|company|group|holdings|pte)[\s.,;]*$/i, // Acme Ltd.
  /\b(?:co|s\.a|b\.v|n\.v|l\.l\.c)\./i, // Acme Co. of Delaware
];

function hasCompanyMark(text: string): boolean {
  return COMPANY_MARKS.some((mark) => mark.test(text));
}

function isEnglishNoise(text: string, compactLength: number): boolean {
  const letters = text.match(/[a-z]/gi)?.length ?? 0;
  if (letters === 0) return false;
  if (ASCII_ONLY.test(text)) return compactLength >= 3 && !hasCompanyMark(text);
  if (compactLength < 40 || letters * 2 < compactLength) return false;
  const readsLikeText = text.trim().split(/\s+/).length >= 3 || /[a-z]{20}/.test(text);
  return readsLikeText && !hasCompanyMark(text);
}

export function isOrgNameNoise(text: string): boolean {
  const compactLength = withoutSpace(text).length;
  return (
    PERIOD.test(text) ||
    (YEARS.test(text) && text.length <= 9) ||
    ORG_NOISE_TEXTS.has(text) ||
    BARE_REGION.test(text) ||
    LEAVE.test(text) ||
    isManner(text) ||
    (SENTENCE_START.test(text) && !endsWithAny(text, SHORT_ORG_ENDINGS)) ||
    endsWithAny(text, NOISE_ENDINGS) ||
    FUNDS.test(text) ||
    text.startsWith('理合伙企业') ||
    (text.length <= 8 && endsWithAny(text, ORGAN_ENDINGS)) ||
    isEnglishNoise(text, compactLength) ||
    isChineseOrgSentenceNoise(text)
  );
}

/** 《证券日报》 without its brackets, with how much was cut on each side. */
export function stripTitleBrackets(text: string): { text: string; leadCut: number; trailCut: number } {
  const leadCut = /^[《「『【〔]*/.exec(text)![0].length;
  let end = text.length;
  while (end > leadCut && '》」』】〕'.includes(text[end - 1])) end -= 1;
  return { text: text.slice(leadCut, end), leadCut, trailCut: text.length - end };
}
