// Texts that the model reports as organisations and that name none: periods, roles, balance-sheet items, programs.
import { words } from '#main/entities/word-matching.ts';

export const ORG_NOISE_TEXTS: ReadonlySet<string> = new Set(
  words(`
    吸收合并方 被合并方 被吸收合并方 交易对方 交易标的 发行对象 认购对象 受让方 转让方 收购方 被收购方 标的公司 合并后公司
    存续公司 新设公司 甲方 乙方 丙方 丁方 供方 需方
    本期 上期 本季 上季 报告期 本报告期 上年同期 去年同期
    款项的性质 评估/估值对象 评估/估值结果 差异 差異 账面价值 公允价值 评估值
    中华人民共和国 中华人民共和 中华民国 中国 美国 日本 韩国 英国 法国 德国 俄罗斯 加拿大 澳大利亚 新西兰 新加坡 马来西亚 泰国 越南 意大利 西班牙
    国务院 全国人大 全国人民代表大会 全国政协 中央政治局 国家监委
    货款代理 印花税公司 动火 利随本清 大写 小写 ta Ta ta们
    旺柴 嘿哈 泪奔 飞吻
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

/** 《证券日报》 without its brackets, with how much was cut on each side. */
export function stripTitleBrackets(text: string): { text: string; leadCut: number; trailCut: number } {
  const leadCut = /^[《「『【〔]*/.exec(text)![0].length;
  let end = text.length;
  while (end > leadCut && '》」』】〕'.includes(text[end - 1])) end -= 1;
  return { text: text.slice(leadCut, end), leadCut, trailCut: text.length - end };
}
