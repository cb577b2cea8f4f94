export const passwordSettings = {
  min_length: 8,
  max_length: 72,
  disable_hibp: false,
  require_special_char: false,
  require_numbers: false,
  require_lowercase: false,
  require_uppercase: false,
  show_zxcvbn: false,
  min_zxcvbn_strength: 0,
  allowed_special_characters: "",
};

/** What the authentication SDK asks before anything else: how this service is set up. */
export const environment = {
  object: "environment",
  id: "environment",
  maintenance_mode: false,
  auth_config: { object: "auth_config", id: "auth_config", single_session_mode: true },
  display_config: {
    object: "display_config",
    id: "display_config",
    application_name: "orvanta",
    instance_environment_type: "development",
    captcha_public_key: null,
    captcha_oauth_bypass: [],
    // The service has screens of its own on the web.
    sign_in_url: "https://accounts.orvanta.example/sign-in",
    sign_up_url: "https://accounts.orvanta.example/sign-up",
  },
  organization_settings: {
    enabled: true,
    max_allowed_memberships: 5,
    force_organization_selection: true,
    actions: { admin_delete: true },
    domains: { enabled: false, enrollment_modes: [] },
  },
  user_settings: {
    attributes: {
      email_address: {
        enabled: true,
        required: true,
        used_for_first_factor: true,
        first_factors: ["email_code"],
        verifications: ["email_code"],
        verify_at_sign_up: true,
      },
      password: { enabled: true, required: true },
    },
    social: {
      oauth_google: socialProvider("oauth_google", "Google"),
      oauth_apple: socialProvider("oauth_apple", "Apple"),
    },
    sign_in: { second_factor: { required: false } },
    sign_up: { captcha_enabled: false, progressive: true, mode: "public" },
    actions: { delete_self: true, create_organization: true },
    password_settings: passwordSettings,
    username_settings: { min_length: 4, max_length: 64 },
  },
};

function socialProvider(strategy: string, name: string) {
  return { enabled: true, required: false, authenticatable: true, strategy, name };
}
