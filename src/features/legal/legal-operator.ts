/** The company that runs the service. The documents name it too, so a change here needs new versions of them. */
export const LEGAL_OPERATOR_NAME = '塔芙洛文化科技有限公司'
export const LEGAL_SERVICE_EMAIL = 'privacy@tavlo.example'
