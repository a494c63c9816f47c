export { ShowGuesser as NovelRecordPage } from 'react-admin';
