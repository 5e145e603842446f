// Kalman Filter, 霍夫变换, 李雅普诺夫函数: science calls its methods after people whom no document is about. But 高斯变换座位 tells of 高斯,
// and Pearson分布在各国 of a firm.

import type { PIIMatch } from '#shared/entities/pii-match.ts';

const PEOPLE =
  'Kalmann?|Dijkstra|Kruskal|Fourier|Laplace|Lagrange|Lyapunov|Markov|Bayes|Gauss|Pearson|Spearman|Hough|Sobel|Gabor|' +
  '卡尔曼|迪杰斯特拉|克鲁斯卡尔|傅[里立]叶|拉普拉斯|拉格朗日|李雅普诺夫|马尔[可科]夫|贝叶斯|高斯(?!变换|乘|算法)|皮尔[逊森]|斯皮尔曼|霍夫|索贝尔';
const METHOD = new RegExp(
  `^(?:${PEOPLE}) ?(?:Filter(?:ing)?(?= ?(?:算法|卡尔曼|滤波))|滤波|变换(?![了过成工住地岗职身座手姓号账]|电话|单位|方案|位置)|算法(?!工程师|研究员|岗|[小总]?组|团队|部|负责)|分布(?![在于各全])|相关系数|定理(?!赔)|公式(?!化)|函数|乘[子数]|判据|不等式)(?!器?[\\u4e00-\\u9fa5]{0,8}(?:公司|科技|集团|中心|厂))`,
);
const REACH = 24;

/** The model may take the half of such a name, or some of the word behind it. */
export function isMethod({ original, position: { end } }: PIIMatch, text: string): boolean {
  const method = METHOD.exec(original + text.slice(end, end + REACH))?.[0];
  return method !== undefined && original.length <= method.length;
}
