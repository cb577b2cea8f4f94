/** Why a new HQ did not come to be, in the user's words. */
export const HQ_CREATION_FAILURE = {
  signedOut: "Sign in to orvanta again, then try again.",
  idTaken: "This Mac's HQ id is already registered. Choose Reset HQ, then try again.",
  otherAccount:
    "The HQ on this Mac belongs to a different orvanta account. Set up a new HQ for your account. orvanta restarts to do this. The other HQ stays on this Mac.",
  registerFailed:
    "We could not register your HQ with your account. Check your connection, then try again.",
  approvalDenied: "The HQ was declined on your phone. It was not added.",
  trustedDeviceRequired:
    "Add your phone on one of your other HQs first. Open orvanta on a Mac that runs one of them, then go to Settings > Devices > Add your phone. After that, approve this Mac on your phone.",
  needsSupport: "This account needs a phone to add an HQ. Contact support.",
  tooManyRequests: "Too many HQ requests. Try again in an hour.",
  approvalExpired: "The HQ was not approved on your phone in time. Try again.",
  fingerprintMismatch:
    "Your account sent a key that is not this Mac's key. Nothing was added. Try again.",
  clockWrong:
    "A certificate's date is not valid. Check that the date and time on this Mac are correct. If they are, ask the person who manages this Mac or network.",
  certificateBlocked:
    "A program or network on this Mac blocks the secure connection to orvanta. Ask the person who manages this Mac or network to let orvanta connect.",
  timedOut: "Setting up your HQ took too long. Try again.",
} as const;
